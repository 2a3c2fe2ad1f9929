// Whose inboxes are whose. Everybody on the message bus can read every inbox and name any of them
// in a request, so an answer in clear must only go where its device alone has asked for answers: it
// could pass for the answer to another device's request.
//
// Inboxes belong to the certificates that have proved themselves with a request from there. Any
// thread may call.
#pragma once

#include "messaging/message.h"

#include <QHash>
#include <QSet>

#include <chrono>
#include <functional>
#include <mutex>
#include <vector>

namespace msg {

class InboxClaims {
public:
    // A revoked certificate's claims don't count.
    explicit InboxClaims(std::function<bool(qint64 serial)> isRevoked)
        : m_isRevoked(std::move(isRevoked))
    {}

    void claim(const QByteArray& replySubject, const Sender& sender);
    // Whether nobody but that certificate's client claims it. 0 is nobody's certificate.
    bool isOpenTo(const QByteArray& replySubject, qint64 serial) const;
    // Whether one may be told there that its certificate was revoked, which needs no proof: where
    // nobody claims it, and once a second. A device's very first request could meet the answer to
    // another one's.
    bool takeRevocationNotice(const QByteArray& replySubject);

private:
    using Inbox = size_t; // the hash of its name

    struct Claimant {
        ucgid_t client = 0;
        std::vector<Inbox> inboxes; // the one that was used last is the last
    };

    static Inbox inboxOf(const QByteArray& replySubject);
    void giveUpOldest(qint64 serial, Claimant& claimant);
    // The certificate of another client that claims it, too; 0 if there is none.
    qint64 rivalOf(qint64 serial, Inbox inbox) const;

    const std::function<bool(qint64)> m_isRevoked;
    mutable std::mutex m_mutex;
    QHash<qint64, Claimant> m_claimants; // by certificate
    QHash<Inbox, std::vector<qint64>> m_claims;
    QSet<Inbox> m_notices; // in this second
    std::chrono::steady_clock::time_point m_nextSecond;
};

} // namespace msg
