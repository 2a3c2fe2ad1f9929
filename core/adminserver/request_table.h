// What the server does with each request code: one row a code in request_table.cpp.
//
// A code whose row names no handler is answered as an unknown one.
#pragma once

#include "adminserver/admin_request.h"

#include <QLatin1StringView>

using AdminHandler = void (*)(ZT::AdminRequestData& request,
                              const ZT::DatabaseConnectionPtr& connection);

struct AdminRequestKind {
    gpb_server::AdminRequestType code;
    bool isChange;                // or it only reads
    bool isForImagingUsers;       // they may send nothing else
    QLatin1StringView permission; // the key that a session needs; empty: none
    AdminHandler handler;
};

// Every code of the protocol has a row.
const AdminRequestKind& adminRequestKind(gpb_server::AdminRequestType code);
