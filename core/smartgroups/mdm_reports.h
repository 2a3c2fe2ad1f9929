// Tells the web application which smart groups its mobile devices are in, and the dashboard how
// many devices that concerned. On the main thread; nothing here waits for an answer.
#pragma once

#include "admindb/clients/mobile_devices.h"
#include "rest/rest_client.h"
#include "runtime/try_again.h"
#include "smartgroups/membership.h"

#include <QDeadlineTimer>
#include <QObject>

#include <deque>

class MembershipReports : public QObject {
public:
    // Clients whose membership has changed, and been committed.
    void add(const SmartGroupCache::Clients& changed);

    // The web application knows a device's groups by its id, which it gets when it enrols: it may
    // have been a member before. The next report looks for such devices.
    void lookForNewIds() { m_looksForNewIds = true; }

    // Tells the news, at first of all mobile devices, and again about those whose report has
    // failed, one piece after the other; one that the web application refuses holds up no other,
    // and comes again in smaller ones. A device that it refuses alone isn't reported again until
    // its groups or its id change. Until the last piece is answered nothing else leaves, since it
    // could overtake them. When the database fails, everything is kept.
    void sendSmartGroupUpdatesToMDM(const ZT::DatabaseConnectionPtr& connection,
                                    const SmartGroupCache& cache, quint32 modelNumber);

    // Enrolment profiles are assigned by smart groups too.
    void applyProfileAutoAssignment();

private:
    using Devices = std::unordered_map<ucgid_t, QString>; // with their UDIDs
    // With how many devices at most each may come again.
    using PieceLimits = std::unordered_map<ucgid_t, size_t>;

    struct Piece {
        const char* kind;
        SmartGroupCache::Clients devices;
        RestCall call;
    };

    SmartGroupCache::Clients membersWithNewIds(const MobileUsersByType& all,
                                               const SmartGroupCache& cache) const;
    // `failed` are those whose last report has failed.
    void updateAndroidSmartGroups(const Devices& devices, const PieceLimits& failed,
                                  const SmartGroupCache& cache, quint32 modelNumber);
    void reportIOSSmartGroups(const Devices& devices, const PieceLimits& failed,
                              const SmartGroupCache& cache);
    bool maySend() const { return m_pieces.empty() && m_nextTry.hasExpired(); }
    void sendNextPiece();
    void onPieceAnswered(const NetworkReply& reply);
    void reportCount(const char* kind, qint64 count);

    bool m_isFirst = true;
    bool m_looksForNewIds = false;
    Devices m_told; // with the ids under which they were reported last
    SmartGroupCache::Clients m_changed;
    PieceLimits m_failed;
    QString m_failure;          // the last one, for the log
    std::deque<Piece> m_pieces; // the first is under way
    RetryPause m_pause;
    QDeadlineTimer m_nextTry; // after a failure
};
