/*
 * Keeps two tables in step under one mutex: the inboxes of each certificate, in order of use, and
 * the certificates that claim each inbox. A claim enters both, and the oldest leaves both when a
 * certificate has too many. Questions about an inbox go through the second table to find a rival,
 * and the first one tells whether two certificates belong to the same client.
 */
#include "messaging/inbox_claims.h"

#include "runtime/log_throttle.h"

namespace msg {

namespace {

constexpr size_t kMostInboxes = 16; // of one certificate: each connection has one
constexpr qsizetype kMostNotices = 100'000;

} // namespace

// A connection has one inbox with a word of its own, and a further word for each request.
InboxClaims::Inbox InboxClaims::inboxOf(const QByteArray& replySubject)
{
    // "_INBOX.abc.7" is cut at the second dot, so that all requests of a connection share
    // "_INBOX.abc". A name with fewer dots counts whole.
    const qsizetype secondWord = replySubject.indexOf('.') + 1;
    const qsizetype end = secondWord ? replySubject.indexOf('.', secondWord) : -1;
    return qHash(QByteArrayView(replySubject).first(end < 0 ? replySubject.size() : end),
                 QHashSeed::globalSeed());
}

void InboxClaims::claim(const QByteArray& replySubject, const Sender& sender)
{
    if (replySubject.isEmpty())
        return;
    const Inbox inbox = inboxOf(replySubject);
    std::unique_lock lock(m_mutex);
    Claimant& claimant = m_claimants[sender.serial];
    claimant.client = sender.id; // it may have got one since
    std::vector<Inbox>& own = claimant.inboxes;
    if (const auto known = std::ranges::find(own, inbox); known != own.end()) {
        // Moves the inbox to the end, as the last used: a, b, c becomes b, c, a when a is used
        // again. The front stays the one to give up.
        std::rotate(known, known + 1, own.end());
        return;
    }
    if (own.size() == kMostInboxes)
        giveUpOldest(sender.serial, claimant);
    own.push_back(inbox);
    m_claims[inbox].push_back(sender.serial);
    const qint64 rival = rivalOf(sender.serial, inbox);
    lock.unlock();
    static LogThrottle throttle;
    if (rival)
        throttle.log(kLogWarn,
                     "The certificates with serials %1 and %2 ask for answers at the same inbox: "
                     "neither gets any there that isn't encrypted",
                     rival, sender.serial);
}

// Needs the mutex held and a claimant with at least one inbox. Its entry in m_claims exists, since
// claim() fills both tables together.
void InboxClaims::giveUpOldest(qint64 serial, Claimant& claimant)
{
    const auto claims = m_claims.find(claimant.inboxes.front());
    claimant.inboxes.erase(claimant.inboxes.begin());
    std::erase(*claims, serial);
    if (claims->empty())
        m_claims.erase(claims);
}

bool InboxClaims::isOpenTo(const QByteArray& replySubject, qint64 serial) const
{
    const Inbox inbox = inboxOf(replySubject);
    const std::lock_guard lock(m_mutex);
    return rivalOf(serial, inbox) == 0;
}

bool InboxClaims::takeRevocationNotice(const QByteArray& replySubject)
{
    const Inbox inbox = inboxOf(replySubject);
    const auto now = std::chrono::steady_clock::now();
    const std::lock_guard lock(m_mutex);
    // Starting anew when the set is full bounds its memory, at the price that an inbox may get a
    // second notice within the second.
    if (now >= m_nextSecond || m_notices.size() >= kMostNotices) {
        m_notices.clear();
        m_nextSecond = now + std::chrono::seconds(1);
    }
    // Serial 0 has no client, so every claim that isn't revoked counts as a rival here.
    if (m_notices.contains(inbox) || rivalOf(0, inbox) != 0)
        return false;
    m_notices.insert(inbox);
    return true;
}

// Needs the mutex held. m_isRevoked runs under it too, so it must not call back into this object.
qint64 InboxClaims::rivalOf(qint64 serial, Inbox inbox) const
{
    const auto claims = m_claims.constFind(inbox);
    if (claims == m_claims.constEnd())
        return 0;
    const ucgid_t client = m_claimants.value(serial).client;
    for (const qint64 other : *claims) {
        // A device that renews its certificate keeps its connection.
        const bool isSame =
            other == serial || (client != 0 && client == m_claimants.constFind(other)->client);
        if (!isSame && !m_isRevoked(other))
            return other;
    }
    return 0;
}

} // namespace msg
