// What the server does with each request code: one row a code in request_table.cpp.
//
// A code whose row names no handler is answered as an unknown one.
#pragma once

#include "adminserver/admin_request.h"

#include <QLatin1StringView>

using AdminHandler = void (*)(ZT::AdminRequestData& request,
                              const ZT::DatabaseConnectionPtr& connection);

// Who may send a request: everybody with a session, who has a key, or whom a rule lets.
class AdminPermission {
public:
    using Rule = bool (*)(const AdminRecord& session, const gpb_server::AdminRequest& request);

    constexpr AdminPermission() = default;
    constexpr AdminPermission(QLatin1StringView key) : m_key(key) {}
    constexpr AdminPermission(Rule rule) : m_rule(rule) {}

    bool isGivenTo(const AdminRecord& session, const gpb_server::AdminRequest& request) const
    {
        return m_rule ? m_rule(session, request) : m_key.isEmpty() || session.mayUse(m_key);
    }

private:
    QLatin1StringView m_key;
    Rule m_rule = nullptr;
};

struct AdminRequestKind {
    enum Flag : unsigned {
        Announced = 1, // with a packet and an audit record of its own
        // Refused while the model is being updated or reverted, which waits for its end.
        SharesModelLock = 2,
        Change = Announced | SharesModelLock,
        ForImagingUsers = 4, // who may send nothing else
        NoTransaction = 8,   // the handler waits for others, and changes nothing here
        NotAudited = 16,
        // The handler reads the additional bytes from the socket itself, and gets no connection:
        // it asks for one when it needs one. Never under the model's lock.
        Upload = 32,
        TranslatedDescription = 64,
        // The handler works for long before it changes anything, and then calls checkModelLock
        // itself: whoever waits for the model's lock keeps all other changes out.
        LateModelLock = 128,
        NeedsNoSession = 256,
        BeginsSession = 512,      // its key is that of a session which isn't known yet
        ResultNotLogged = 1024,   // one that isn't 0 is nothing unusual
        DryRunUnannounced = 2048, // field 2 at 1 asks for such a run
        // Its packets lose the secrets in them. Others are told to read the preferences again,
        // whatever the result.
        CarriesPreferences = 4096,
    };

    gpb_server::AdminRequestType code;
    const char* description; // in audit records; null: the code's name
    ObjectSlots objects;     // the keys of the own packet
    unsigned flags;
    AdminPermission permission = {};
    AdminHandler handler = nullptr;
    qint32 largestPayload = 1 << 20; // what may follow the request, in bytes

    bool has(Flag flag) const { return flags & flag; }
    bool hasTransaction() const { return !(flags & (NoTransaction | Upload)); }
    bool isUpload() const { return has(Upload); }
    bool isBeforeLogon() const { return flags & (NeedsNoSession | BeginsSession); }
};

// Every code of the protocol has a row.
const AdminRequestKind& adminRequestKind(gpb_server::AdminRequestType code);
QString adminRequestDescription(gpb_server::AdminRequestType code);
