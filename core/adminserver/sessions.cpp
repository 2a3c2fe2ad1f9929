#include "adminserver/sessions.h"

#include "admindb/settings/app_token.h"
#include "adminserver/admin_threads.h"
#include "adminserver/admin_timer.h"
#include "adminserver/audit/audit_file.h"
#include "messaging/change_data_manager.h"
#include "rest/clients.h"
#include "rest/django_service.h"
#include "rest/token_renewal.h"
#include "runtime/log.h"
#include "runtime/quit_flag.h"
#include "runtime/try_again.h"

#include <QCryptographicHash>
#include <QJsonArray>
#include <QJsonDocument>

#include <map>
#include <mutex>
#include <set>

namespace {

// Of announced sessions. One that is left out enters with its console's logon.
constexpr size_t kMaxAnnounced = 10'000;
constexpr qsizetype kMaxHashLength = 256;

constexpr char kLocksPath[] = "restrictions/operations/user_operations/";

class Question;

struct Registry {
    std::mutex mutex;
    std::map<QString, AdminRecord> records;
    std::multimap<QString, Question*> questions;
    std::set<QString> announced; // and not asked about yet
};

Registry& registry()
{
    static Registry instance;
    return instance;
}

// A question to the auth service that is under way. When the session ends in the meantime, the
// answer is out of date: it must not bring the session back.
class Question {
public:
    explicit Question(const QString& hash)
    {
        const std::lock_guard lock(registry().mutex);
        m_place = registry().questions.emplace(hash, this);
    }
    ~Question()
    {
        const std::lock_guard lock(registry().mutex);
        registry().questions.erase(m_place);
    }
    Question(const Question&) = delete;
    Question& operator=(const Question&) = delete;

    bool isOutOfDate = false; // guarded by the registry's mutex

private:
    std::multimap<QString, Question*>::iterator m_place;
};

enum class SessionState { Valid, Refused, Unclear, Unreachable };

SessionState askAuthService(const QString& hash, QVariantMap& answer)
{
    constexpr int kNotFound = 404;
    const auto isRefusal = [](const NetworkReply& reply) {
        return isRefusalOfToken(reply.status) || reply.status == kNotFound;
    };

    NetworkReply reply = AuthRestClient::instance().checkSession(hash);
    // It may be us whom the service doesn't know any more, or the web application is only starting.
    // So a refusal counts when it is repeated after the rest of the application has taken the token
    // that the database has.
    if (isRefusal(reply)) {
        if ((isRefusalOfToken(reply.status) && !renewOwnToken()) ||
            ZT::DjangoService::instance().get(kLocksPath).failed())
            return SessionState::Unclear;
        reply = AuthRestClient::instance().checkSession(hash);
    }
    answer = reply.json().toMap();
    if (!reply.failed() && !answer.value("username").toString().isEmpty())
        return SessionState::Valid;
    logMessage(kLogDebug, "the auth service doesn't confirm a session: %1", reply.toString());
    if (reply.status == 0)
        return SessionState::Unreachable;
    return isRefusal(reply) ? SessionState::Refused : SessionState::Unclear;
}

// Asks about a session and keeps the answer in its record, which `record` then is. `create`: also
// when there is no record yet.
SessionState refresh(const QString& hash, bool create, const QHostAddress& address,
                     AdminRecord& record)
{
    const Question question(hash);
    QVariantMap answer;
    const SessionState state = askAuthService(hash, answer);
    if (state == SessionState::Refused)
        QMetaObject::invokeMethod(&AdminTimer::instance(), [hash] { forceAdminLogoff(hash); });
    if (state != SessionState::Valid)
        return state;

    const std::lock_guard lock(registry().mutex);
    if (question.isOutOfDate || (!create && !registry().records.contains(hash)))
        return SessionState::Refused;
    AdminRecord& stored = registry().records[hash];
    stored.sessionKeyHash = hash;
    if (!address.isNull())
        stored.address = address;
    loadAdminRecord(stored, answer);
    record = stored;
    return state;
}

RestCall removalOfLocks(const QString& hash)
{
    return {.verb = "DELETE", .path = kLocksPath + encodeForUrl(hash) + "/"};
}

// False when some may be left.
bool tryToRemoveLocksOfEndedSessions()
{
    const ZT::DjangoService& service = ZT::DjangoService::instance();
    const NetworkReply reply = service.get(kLocksPath);
    const QJsonDocument locks = QJsonDocument::fromJson(reply.body);
    if (reply.failed() || !locks.isArray())
        return false;
    QSet<QString> owners;
    for (const QJsonValue& lock : locks.array())
        owners.insert(lock[QLatin1String("owner")][QLatin1String("session_key_hash")].toString());
    owners.remove(QString());
    bool isComplete = true;
    for (const QString& hash : owners) {
        if (isQuitRequested())
            break;
        if (!getAdminRecord(hash).isEmpty())
            continue; // they go with its end
        QVariantMap session;
        const bool isRemoved = askAuthService(hash, session) == SessionState::Refused &&
                               !service.call(removalOfLocks(hash)).failed();
        isComplete = isComplete && isRemoved;
    }
    return isComplete;
}

} // namespace

QByteArray sha256Hex(const QString& text)
{
    return QCryptographicHash::hash(text.toUtf8(), QCryptographicHash::Sha256).toHex();
}

int adminRecordCount()
{
    const std::lock_guard lock(registry().mutex);
    return int(registry().records.size());
}

AdminRecord getAdminRecord(const QString& sessionKeyHash)
{
    const std::lock_guard lock(registry().mutex);
    const auto place = registry().records.find(sessionKeyHash);
    return place == registry().records.end() ? AdminRecord() : place->second;
}

bool hasAdminRecord(const QString& sessionKey)
{
    return !getAdminRecord(QString::fromLatin1(sha256Hex(sessionKey))).isEmpty();
}

void addAdminRecord(const AdminRecord& record)
{
    const std::lock_guard lock(registry().mutex);
    registry().records[record.sessionKeyHash] = record;
}

bool removeAdminRecord(const QString& sessionKeyHash)
{
    {
        const std::lock_guard lock(registry().mutex);
        const auto [first, last] = registry().questions.equal_range(sessionKeyHash);
        for (auto place = first; place != last; ++place)
            place->second->isOutOfDate = true;
        if (registry().records.erase(sessionKeyHash) == 0)
            return false;
    }
    logMessage(kLogDebug, "admin record with key: %1 being removed", sessionKeyHash);
    return true;
}

void loadAdminRecord(AdminRecord& record, const QVariantMap& answer)
{
    record.imagingUser = answer.value("imaging_user").toBool();
    record.userName = answer.value("username").toString();
    record.userIds.clear();
    for (const QVariant& id : answer.value("user_ids").toList())
        record.userIds.insert(id.toUInt());
    const QStringList permissions = answer.value("permissions").toStringList();
    record.permissions = QSet<QString>(permissions.begin(), permissions.end());
}

bool validateAdminSession(const QString& sessionKey, const QHostAddress& address,
                          AdminRecord& record)
{
    return refresh(QString::fromLatin1(sha256Hex(sessionKey)), true, address, record) ==
           SessionState::Valid;
}

void refreshAdminRecordSoon(const QString& sessionKeyHash)
{
    {
        const std::lock_guard lock(registry().mutex);
        if (sessionKeyHash.size() > kMaxHashLength || registry().announced.size() >= kMaxAnnounced)
            return;
        registry().announced.insert(sessionKeyHash);
    }
    admin_threads::runOnceInBackground(QStringLiteral("announced sessions"), [] {
        while (!isQuitRequested()) {
            std::unique_lock lock(registry().mutex);
            if (registry().announced.empty())
                return;
            const QString hash = registry().announced.extract(registry().announced.begin()).value();
            lock.unlock();
            AdminRecord record;
            refresh(hash, true, {}, record);
        }
    });
}

bool refreshAdminRecords()
{
    QStringList hashes;
    {
        const std::lock_guard lock(registry().mutex);
        for (const auto& [hash, record] : registry().records)
            hashes.append(hash);
    }
    bool isComplete = true;
    for (const QString& hash : hashes) {
        if (isQuitRequested())
            break;
        AdminRecord record;
        const SessionState state = refresh(hash, false, {}, record);
        if (state == SessionState::Unreachable)
            return false;
        isComplete = isComplete && state != SessionState::Unclear;
    }
    return isComplete;
}

void forceAdminLogoff(const QString& sessionKeyHash)
{
    const AdminRecord record = getAdminRecord(sessionKeyHash);
    if (record.isEmpty()) {
        removeAdminRecord(sessionKeyHash); // a logon may be under way
        return;
    }
    logMessage(kLogInfo, "Admin user '%1' is being logged off. Session key hash is %2.",
               record.userName, sessionKeyHash);
    ZT::AuditFileWriter::instance().auditLogoff(record.userName, record.address);
    ZT::DjangoService::instance().callLater(
        removalOfLocks(sessionKeyHash), &AdminTimer::instance(),
        [sessionKeyHash](const NetworkReply& reply) {
            if (!reply.failed())
                return;
            logMessage(kLogWarn, "Failed to remove pending operations for admin with key %1: %2",
                       sessionKeyHash, reply.toString());
            removeLocksOfEndedSessions();
        });
    removeAdminRecord(sessionKeyHash);
    if (adminRecordCount() == 0) {
        logMessage(kLogInfo, "number of connected admins is 0, resetting change data manager");
        ChangeDataManager::instance().clearQueue();
    }
}

void removeLocksOfEndedSessions()
{
    static TryAgain retry(&AdminTimer::instance(), removeLocksOfEndedSessions);
    admin_threads::runOnceInBackground(QStringLiteral("locks of ended sessions"), [] {
        if (tryToRemoveLocksOfEndedSessions())
            retry.reset();
        else
            retry.later();
    });
}
