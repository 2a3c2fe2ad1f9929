// A request that has passed its checks: handler, commit, and telling everybody what came of it.
#include "adminserver/answer_blocks.h"
#include "adminserver/audit/audit_packet.h"
#include "adminserver/audit/audit_text.h"
#include "adminserver/request_table.h"
#include "messaging/change_data_manager.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/transaction.h"
#include "runtime/log.h"

using namespace admin_result;
using gpb_server::ChangePacket;

namespace {

// Nothing is left of bytes that are no preferences.
std::string withoutSecrets(const std::string& payload)
{
    gpb_server::Preferences preferences;
    if (!preferences.ParsePartialFromString(payload))
        return {};
    // Fields that this build's message doesn't know would survive parsing and be written out
    // again, so a secret in one of them could pass unblanked.
    preferences.DiscardUnknownFields();
    blankPasswords(preferences);
    // The mutable_ accessors create a missing part, so each is called only for a part that is
    // there; otherwise the packet would tell of empty settings that nobody sent.
    if (preferences.has_mdm())
        preferences.mutable_mdm()->clear_shared_secret();
    if (preferences.has_inventorysettings())
        preferences.mutable_inventorysettings()->clear_shared_secret();
    if (preferences.has_nats_configuration())
        preferences.mutable_nats_configuration()->clear_client_private_key();
    return preferences.SerializePartialAsString();
}

// Goes by the packet's own type, which needn't be that of the request being handled, since
// handlers can add packets of other types.
void removeSecrets(ChangePacket& packet)
{
    if (!adminRequestKind(packet.change_type()).has(AdminRequestKind::CarriesPreferences))
        return;
    if (packet.has_payload())
        packet.set_payload(withoutSecrets(packet.payload()));
    if (packet.has_previous_payload())
        packet.set_previous_payload(withoutSecrets(packet.previous_payload()));
}

// What may still be told of a failed request: which objects it was about, but no payload and
// nothing else that the handler filled in.
ChangePacket keysOf(const ChangePacket& packet)
{
    ChangePacket keys;
    setObjectID(keys, objectKeyOf(packet.objectid()));
    setParentID(keys, objectKeyOf(packet.parentid()));
    setFilesetID(keys, objectKeyOf(packet.filesetid()));
    setFilesetRevision(keys, objectKeyOf(packet.filesetrevision()));
    return keys;
}

} // namespace

namespace ZT {

// For work that must wait until the change is committed. Each action runs in a step of its own, so
// a throw in one sets the answer's result but neither undoes the commit nor stops the next.
void AdminRequestData::addDeferredAction(std::function<void()> action)
{
    m_deferredActions.push_back(std::move(action));
}

// Runs only after the handler's step has thrown, and is dropped unrun after a commit.
void AdminRequestData::addRollbackAction(std::function<void()> action)
{
    m_rollbackActions.push_back(std::move(action));
}

// Runs a step and turns what it throws into the answer's result.
template <typename Step>
bool AdminRequestData::runStep(Step step)
{
    const auto fail = [this](int result) {
        reply.set_result(result);
        m_replyData.clear(); // it may tell of what has been undone
        reply.clear_datasize();
        return false;
    };
    const auto failInDatabase = [&](const std::exception& exception) {
        logMessage(kLogFatal, "****** EXCEPTION ERROR on request %1: %2", codeName(),
                   exception.what());
        return fail(kDatabaseError);
    };
    // The database exceptions are std::exceptions too, so they have to be caught before the
    // general one, or the answer would be kUnexpectedError instead of kDatabaseError.
    try {
        step();
        return true;
    } catch (const RequestFailure& failure) {
        return fail(failure.result());
    } catch (const DatabaseSQLException& exception) {
        return failInDatabase(exception);
    } catch (const DatabaseTextException& exception) {
        return failInDatabase(exception);
    } catch (const DatabaseMgrException& exception) {
        return failInDatabase(exception);
    } catch (const std::bad_alloc&) {
        logMessage(kLogFatal, "serious error in ztxserver, out of memory");
        return fail(kDatabaseError);
    } catch (const std::exception& exception) {
        logMessage(kLogFatal, "****** STD::EXCEPTION ERROR on request %1: %2", codeName(),
                   exception.what());
        return fail(kUnexpectedError);
    } catch (...) {
        logMessage(kLogFatal, "****** GENERIC EXCEPTION ERROR on request %1", codeName());
        return fail(kUnexpectedError);
    }
}

void AdminRequestData::handle(const AdminRequestKind& kind, AuditFileWriter& auditFile)
{
    // Fills in what the request itself names, without the database, so that a failure to get a
    // connection can still be announced with its keys.
    collectRequestObjects(request, kind.objects, changePacket);
    ChangePacket keys = keysOf(changePacket);
    DatabaseConnectionPtr connection;
    bool isModelLocked = false;
    // True means only that nothing was thrown. A handler that sets a failing result and returns is
    // committed; to have its work undone it has to throw.
    const bool isCommitted = runStep([&] {
        if (!kind.isUpload())
            connection = DatabaseMgr::getConnection();
        std::optional<DatabaseTransaction> transaction;
        if (kind.hasTransaction())
            transaction.emplace(QStringLiteral("ADM, ") + codeName(), connection);
        {
            std::optional<DatabaseTransaction> trial; // its end gives the lock back
            if (kind.has(AdminRequestKind::LateModelLock))
                trial.emplace(QStringLiteral("model lock"), connection);
            isModelLocked = !checkModelLock(connection);
        }
        // Leaves the step without a throw, so isCommitted is true here as well; that is why
        // isModelLocked is looked at first below.
        if (isModelLocked)
            return;
        // Before the handler, which may delete what is looked up.
        lookUpRequestObjects(connection, request, kind.objects, changePacket);
        keys = keysOf(changePacket);
        if (kind.handler)
            kind.handler(*this, connection);
        else
            reply.set_result(kIllegalRequest);
        if (transaction)
            transaction->commit();
    });
    if (isModelLocked) {
        reply.set_result(kModelUpdateRunning);
        reply.set_datafield1(0);
        return;
    }

    const auto announce = [&] {
        if (kind.has(AdminRequestKind::NotAudited))
            m_auditRecords.clear();
        announceChanges(connection, auditFile);
    };
    if (isCommitted) {
        // The handler's packets go out before the deferred actions run, and each action's own
        // right after it, so they are handed on in the order in which the changes were made.
        announce();
        m_rollbackActions.clear(); // they hold the connection
        runActions(m_deferredActions, announce);
    } else {
        const int result = reply.result();
        // An action that throws sets a result of its own through runStep(); the one that tells why
        // the request failed is put back.
        runActions(m_rollbackActions, [&] { reply.set_result(result); });
        m_packets.clear();
        m_auditRecords.clear();
        keys.set_user_data(changePacket.user_data());
        changePacket = std::move(keys);
        // A handler's wish to keep quiet goes with its undone work, so it doesn't hide the
        // failure.
        m_isOwnPacketSuppressed = false;
    }
    if (!isAnnounced(kind))
        return;
    logMessage(kLogDebug, "[%1,%2] Adding a change to the change manager", codeName(),
               adminLabel());
    addAuditRecord(makeChangePacket());
    addChangePacket(m_auditRecords.back());
    announce();
}

// An action may add further ones.
void AdminRequestData::runActions(std::vector<std::function<void()>>& actions,
                                  const std::function<void()>& afterEach)
{
    // By index, since an action that adds another to this list may move its elements; for the same
    // reason each is moved out before it runs.
    for (size_t i = 0; i < actions.size(); ++i) {
        runStep(std::move(actions[i]));
        afterEach();
    }
    actions.clear();
}

bool AdminRequestData::isAnnounced(const AdminRequestKind& kind) const
{
    if (kind.has(AdminRequestKind::BeginsSession) && session.isEmpty())
        return false; // anybody can send that
    if (kind.has(AdminRequestKind::DryRunUnannounced) && request.datafield2() == 1)
        return false;
    return kind.has(AdminRequestKind::Announced) && !m_isOwnPacketSuppressed;
}

// What happens here changes no answer: the change itself is made, or undone, by now.
void AdminRequestData::announceChanges(const DatabaseConnectionPtr& connection,
                                       AuditFileWriter& auditFile)
{
    try {
        // Each list is emptied before its loop, since this function can run several times for one
        // request and must not send anything twice.
        for (ChangePacket& packet : std::exchange(m_packets, {})) {
            removeSecrets(packet);
            ChangeDataManager::instance().addChangeDataPacket(std::move(packet));
        }
        for (ChangePacket& packet : std::exchange(m_auditRecords, {}))
            writeChangeRecord(auditFile, audit,
                              makeAuditPacket(connection, std::move(packet), session.userName));
    } catch (const std::exception& exception) {
        logMessage(kLogFatal, "[%1,%2] A change could not be announced: %3", codeName(),
                   adminLabel(), exception.what());
    }
}

} // namespace ZT
