#include "clientserver/cache/newcomer_checks.h"

#include "admindb/clients/client_lookups.h"
#include "admindb/clients/items.h"
#include "runtime/log.h"

namespace {

using Decision = std::optional<NewcomerVerdict>;

class Checks {
public:
    Checks(const ZT::DatabaseConnectionPtr& connection, const ClientReport& newcomer)
        : m_connection(connection), m_name(newcomer.name), m_machineId(newcomer.machineId),
          m_serial(newcomer.serialOrMac), m_nameIsItem(isItem(m_name)),
          m_machineIdOfName(dbUserGetUniqueMachineId(connection, m_name))
    {}

    NewcomerVerdict verdict() const
    {
        for (const auto check :
             {&Checks::serialOfSameDevice, &Checks::machineIdOfName, &Checks::nameOfMachineId,
              &Checks::nameOfSerial, &Checks::serialOfName}) {
            if (const Decision decision = (this->*check)())
                return *decision;
        }
        return {NewcomerVerdict::New, m_machineIdOfName == m_machineId};
    }

private:
    // Whatever its case, as for whoever creates a client.
    bool isItem(const QString& name) const
    {
        return dbFindClientsByNameOrSerial(m_connection, name, {}) != 0;
    }
    bool isOwnName(const QString& name) const
    {
        return name.compare(m_name, Qt::CaseInsensitive) == 0;
    }

    NewcomerVerdict known() const
    {
        logMessage(kLogDebug, "User %1 is already in Admin DB, discard processing", m_name);
        return {NewcomerVerdict::Known};
    }

    // "User with <same> is already in Admin DB, but with different <what>…"
    static void logConflict(const QString& same, const char* what, const QString& stored,
                            const QString& reported)
    {
        logMessage(kLogDebug,
                   "User with %1 is already in Admin DB, but with different %2 %3, new %2 is %4, "
                   "new entry will be added to admin.user table for conflict detection (if this "
                   "entry doesn't exist)",
                   same, what, stored, reported);
    }

    static NewcomerVerdict conflictWith(const QString& name, const QString& machineId,
                                        const QString& serial = {})
    {
        return {NewcomerVerdict::Conflict, false, name, machineId, serial};
    }

    Decision serialOfSameDevice() const
    {
        if (!m_nameIsItem || m_serial.isEmpty())
            return {};
        const QString stored =
            dbUserGetSerialByNameAndMachineId(m_connection, m_name, m_machineId).value(0);
        if (stored.isEmpty() || stored == m_serial)
            return {};
        logConflict(fillText("fingerprint %1 and name %2", m_machineId, m_name), "serial number",
                    stored, m_serial);
        return conflictWith(m_name, m_machineId, stored);
    }

    Decision machineIdOfName() const
    {
        if (!m_nameIsItem)
            return {};
        if (m_machineIdOfName == m_machineId)
            return known();
        if (m_machineIdOfName.isEmpty())
            return {};
        logConflict("name " + m_name, "fingerprint", m_machineIdOfName, m_machineId);
        return conflictWith(m_name, m_machineIdOfName);
    }

    Decision nameOfMachineId() const
    {
        for (const QString& name : dbUserNamesByMachineId(m_connection, m_machineId)) {
            if (!isItem(name))
                continue;
            if (isOwnName(name))
                return known();
            logConflict("fingerprint " + m_machineId, "name", name, m_name);
            return conflictWith(name, m_machineId);
        }
        return {};
    }

    Decision nameOfSerial() const
    {
        if (m_serial.isEmpty())
            return {};
        for (const auto& [name, machineId] :
             dbUserGetNameAndMachineIdBySerial(m_connection, m_serial)) {
            if (!isItem(name))
                continue;
            if (isOwnName(name))
                return known();
            logConflict("serial " + m_serial, "name", name, m_name);
            return conflictWith(name, machineId, m_serial);
        }
        return {};
    }

    Decision serialOfName() const
    {
        if (!m_nameIsItem || m_serial.isEmpty())
            return {};
        const TextPairs rows = dbUserGetSerialAndMachineIdByName(m_connection, m_name);
        if (rows.isEmpty())
            return {};
        const auto& [serial, machineId] = rows.first();
        if (serial == m_serial)
            return known();
        logConflict("name " + m_name, "serial", serial, m_serial);
        return conflictWith(m_name, machineId, serial);
    }

    const ZT::DatabaseConnectionPtr& m_connection;
    const QString m_name;
    const QString m_machineId;
    const QString m_serial;
    const bool m_nameIsItem;
    const QString m_machineIdOfName;
};

} // namespace

NewcomerVerdict judgeNewcomer(const ZT::DatabaseConnectionPtr& connection,
                              const ClientReport& newcomer)
{
    return Checks(connection, newcomer).verdict();
}
