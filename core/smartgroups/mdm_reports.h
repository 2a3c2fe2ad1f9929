// Tells the web application which smart groups its mobile devices are in, and the dashboard how
// many devices that concerned. On the main thread; nothing here waits for an answer.
#pragma once

#include "smartgroups/membership.h"

#include <QObject>

struct RestCall;

class MembershipReports : public QObject {
public:
    // Clients whose membership has changed, and been committed.
    void add(const SmartGroupCache::Clients& changed);

    // Whether `send` has something new to tell. The first report covers all mobile devices.
    bool hasNews() const { return m_unanswered == 0 && (m_isFirst || !m_changed.empty()); }

    // Tells the news, and again about the devices whose report has failed. While a report is
    // unanswered nothing leaves, since it could overtake that one. When the database fails,
    // everything is kept.
    void sendSmartGroupUpdatesToMDM(const ZT::DatabaseConnectionPtr& connection,
                                    const SmartGroupCache& cache, quint32 modelNumber);

    // Enrolment profiles are assigned by smart groups too.
    void applyProfileAutoAssignment();

private:
    using Devices = std::unordered_map<ucgid_t, QString>; // with their UDIDs

    void updateAndroidSmartGroups(const Devices& devices, const SmartGroupCache& cache,
                                  quint32 modelNumber);
    void reportIOSSmartGroups(const Devices& devices, const SmartGroupCache& cache);
    void post(const RestCall& call, const char* kind, const Devices& devices);
    void reportCount(const char* kind, qint64 count);

    bool m_isFirst = true;
    SmartGroupCache::Clients m_changed;
    SmartGroupCache::Clients m_failed;
    int m_unanswered = 0;
};
