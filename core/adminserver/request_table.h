// What the server does with each request code: one row a code in request_table.cpp.
//
// A code whose row names no handler is answered as an unknown one.
#pragma once

#include "adminserver/admin_request.h"

#include <QLatin1StringView>

using AdminHandler = void (*)(ZT::AdminRequestData& request,
                              const ZT::DatabaseConnectionPtr& connection);

struct AdminRequestKind {
    enum Flag : unsigned {
        Change = 1,          // changes the model, or only reads
        ForImagingUsers = 2, // who may send nothing else
        NoTransaction = 4,   // the handler waits for others, and changes nothing here
    };

    gpb_server::AdminRequestType code;
    unsigned flags;
    QLatin1StringView permission = {}; // the key that a session needs; empty: none
    AdminHandler handler = nullptr;

    bool isChange() const { return flags & Change; }
    bool isForImagingUsers() const { return flags & ForImagingUsers; }
    bool hasTransaction() const { return !(flags & NoTransaction); }
};

// Every code of the protocol has a row.
const AdminRequestKind& adminRequestKind(gpb_server::AdminRequestType code);
