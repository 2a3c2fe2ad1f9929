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
        NotAudited = 8,
        NotAnnounced = 16, // a change with neither packet nor audit record
        // The handler reads the additional bytes from the socket itself, and gets no connection:
        // it asks for one when it needs one. Never under the model's lock.
        Upload = 32,
        TranslatedDescription = 64,
        // The handler works for long before it changes anything, and then calls checkModelLock
        // itself: whoever waits for the model's lock keeps all other changes out.
        LateModelLock = 128,
    };

    gpb_server::AdminRequestType code;
    const char* description; // in audit records; null: the code's name
    ObjectSlots objects;     // the keys of the own packet
    unsigned flags;
    QLatin1StringView permission = {}; // the key that a session needs; empty: none
    AdminHandler handler = nullptr;

    bool isChange() const { return flags & Change; }
    bool isForImagingUsers() const { return flags & ForImagingUsers; }
    bool hasTransaction() const { return !(flags & (NoTransaction | Upload)); }
    bool isAudited() const { return !(flags & NotAudited); }
    bool isAnnounced() const { return isChange() && !(flags & NotAnnounced); }
    bool isUpload() const { return flags & Upload; }
    bool hasLateModelLock() const { return flags & LateModelLock; }
};

// Every code of the protocol has a row.
const AdminRequestKind& adminRequestKind(gpb_server::AdminRequestType code);
QString adminRequestDescription(gpb_server::AdminRequestType code);
