/*
 * Keeps a copy of the lock records that is replaced as a whole after each successful read. Timer,
 * bus notices, service status and refresh() all lead to readLocks(), which lets one request out at
 * a time. onLocksReceived() ends that request and starts the timer for the next, so the cycle goes
 * on only as long as each request gets its callback.
 */
#include "rest/restriction_manager.h"

#include "messaging/messaging_controller.h"
#include "rest/django_service.h"
#include "runtime/log.h"
#include "runtime/names/nats_subjects.h"

#include <QJsonArray>
#include <QJsonDocument>

#include <algorithm>

using namespace std::chrono_literals;

namespace {

// One missed notice may not leave an object locked for ever.
constexpr std::chrono::milliseconds kPeriod = 30s;

QJsonObject ownerOf(const QJsonObject& record)
{
    // A missing "owner" gives an empty object.
    return record.value(QLatin1String("owner")).toObject();
}

} // namespace

RestrictionManager::RestrictionManager(QObject* parent, msg::nats::MessagingController* controller)
    : QObject(parent), m_nextRead(this)
{
    // The period counts from the reply, not from the request, so a slow answer doesn't pile up
    // reads.
    m_nextRead.setSingleShot(true);
    connect(&m_nextRead, &QTimer::timeout, this, &RestrictionManager::readLocks);
    connect(&ZT::DjangoService::instance(), &ZT::DjangoService::serviceStatusChanged, this,
            &RestrictionManager::readLocks);
    if (controller) {
        for (const auto subject : {nats_subjects::kRestrictionsOperationStarted,
                                   nats_subjects::kRestrictionsOperationStopped})
            msg::nats::subscribe(
                *controller, {{}, {}, subject}, this, [this](const msg::Message&) { readLocks(); },
                Qt::AutoConnection, 1s);
        // Notices may have been missed while the bus was away.
        connect(controller, &msg::nats::MessagingController::connected, this,
                &RestrictionManager::readLocks);
    }
    readLocks();
}

bool RestrictionManager::isLocked(const ObjectKey& key) const
{
    // An owner with user id 0 counts as no lock.
    return userIdOf(ownerOf(lockRecordOf(key))) != 0;
}

QJsonObject RestrictionManager::lockRecordOf(const ObjectKey& key) const
{
    // find() and end() must come from the same map, so get() is called once.
    const auto records = m_records.get();
    const auto record = records->find(key);
    return record == records->end() ? QJsonObject() : record->second;
}

bool RestrictionManager::isLockedByOtherSession(const QString& sessionKeyHash) const
{
    const auto records = m_records.get();
    return std::any_of(records->begin(), records->end(), [&](const auto& entry) {
        const QJsonObject owner = ownerOf(entry.second);
        return userIdOf(owner) != 0 &&
               owner.value(QLatin1String("session_key_hash")).toString() != sessionKeyHash;
    });
}

void RestrictionManager::refresh()
{
    // Runs at once on the object's thread and is queued from others, so the flags need no lock.
    QMetaObject::invokeMethod(this, &RestrictionManager::readLocks);
}

void RestrictionManager::readLocks()
{
    if (m_isReading) {
        // The answer under way may predate the change. Five calls during one request lead to one
        // more read.
        m_isOutdated = true;
        return;
    }
    m_isReading = true;
    m_isOutdated = false;
    ZT::DjangoService::instance().getWithCallback("restrictions/operations/user_operations/", this,
                                                  &RestrictionManager::onLocksReceived);
}

void RestrictionManager::onLocksReceived(const NetworkReply& reply)
{
    m_isReading = false;
    const QJsonDocument answer = QJsonDocument::fromJson(reply.body);
    const bool hasFailed = reply.failed() || !answer.isArray();
    if (!hasFailed) {
        std::map<ObjectKey, QJsonObject> records;
        const QJsonArray elements = answer.array();
        // Of two records for one object the later wins.
        for (const QJsonValue& element : elements)
            records[jsonResourceOf(element.toObject())] = element.toObject();
        m_records.set(std::move(records));
    } else if (!m_hasFailed) {
        // Only the first failure in a row is logged.
        logMessage(kLogWarn, "Could not read the locks of objects, keeping the last ones: %1",
                   reply.failed() ? reply.toString() : QStringLiteral("the answer is no list"));
    }
    m_hasFailed = hasFailed;
    if (!hasFailed)
        m_retryPause.reset();
    // Restarts a timer that is still running; retries never wait longer than the usual period.
    m_nextRead.start(hasFailed ? std::min(m_retryPause.next(), kPeriod) : kPeriod);
    // Works only because m_isReading was cleared above; otherwise the call would just set the flag
    // again.
    if (m_isOutdated)
        readLocks();
}
