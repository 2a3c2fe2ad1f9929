// Who a machine is after administrators have entered, renamed and deleted clients in any order, and
// machines have come, gone and been installed anew meanwhile.

#include "admindb/clients/new_clients.h"
#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/text.h"
#include "support/database.h"
#include "ztmodel/clients.h"
#include "ztmodel/tables.h"

#include <gtest/gtest.h>

#include <random>

namespace {

// Must equal the id of the group "Lab" that the constructor of ClientLives inserts.
constexpr ucgid_t kGroupOfNewcomers = 12;

// Holds what the machine would send at its next logon, and beside it what the test expects of the
// server. Zero means no certificate or no client.
struct Machine {
    QString name{}; // as it calls itself
    QString machineId{};
    QString serialOrMac{};
    bool isBehindBooster = false;
    ucgid_t certificateOwner = 0;
    ucgid_t client = 0;  // that it was last
    ucgid_t awaited = 0; // that an administrator has made of it, while it was a newcomer
};

// Three machines, four names and an administrator, who have nothing to do with any other house:
// hundreds live side by side, and share the cycles and the updates of the model.
class House {
public:
    // The number seeds the random choices and is part of every name, serial and address. The same
    // number therefore makes the same choices again, and houses never meet in the database.
    House(unsigned number, ServerDBCache& cache, const ZT::DatabaseConnectionPtr& connection)
        : m_number(number), m_random(number), m_cache(cache), m_connection(connection)
    {
        // The first two names differ only in case, so they compete for the same client wherever
        // names are compared in lower case.
        for (const char* name : {"Alpha", "ALPHA", "Beta", "Gamma"})
            m_names += fillText("%1-%2", name, number);
        // House 300 is 12c in hex, padded to 00012c, which gives the address 00:1a:2b:00:01:2c.
        // The three machines have a serial number, nothing and a MAC address.
        const QString address = QString::number(number, 16).rightJustified(6, '0');
        const QString serials[] = {
            fillText("SN%1", number),
            {},
            fillText("00:1a:2b:%1:%2:%3", address.mid(0, 2), address.mid(2, 2), address.mid(4))};
        for (const QString& serial : serials) {
            m_machines.push_back({.name = anyOf(m_names),
                                  .machineId = newMachineId(),
                                  .serialOrMac = serial,
                                  .isBehindBooster = pick(3) == 0});
        }
    }

    void live()
    {
        // After a failure the house stands still, so its history ends with the event that broke
        // the rule.
        if (m_hasFailed)
            return;
        Machine& machine = anyOf(m_machines);
        const QString name = anyOf(m_names);
        // Of eleven equally likely numbers, 7 to 10 fall through to a logon. The others change the
        // machine, or the clients as an administrator would.
        switch (pick(11)) {
        case 0:
            machine.name = name;
            return note("%1 calls itself %2", machine.machineId, name);
        case 1:
            // Noted before the id is replaced, so that the history names the old installation.
            note("%1 is installed anew", machine.machineId);
            machine.machineId = newMachineId();
            // The new installation has no certificate and no past. m_owners still ties the old
            // client to the old machine id, so getting that client back counts as a mix-up.
            machine.certificateOwner = machine.client = machine.awaited = 0;
            return;
        case 2:
        case 3:
            // Half of the clients are entered by name alone.
            return enter(name, pick(2) ? machine.serialOrMac : QString());
        case 4:
        case 5:
            // Skipped when the name is taken in any spelling. Renaming Alpha-1 to ALPHA-1 is
            // skipped too, because the client finds itself.
            if (const ucgid_t id = anyClient(); id && clientNamed(name) == 0) {
                renameClient(m_connection, id, name);
                note("client %1 is renamed to %2", id, name);
            }
            return;
        case 6:
            if (const ucgid_t id = anyClient()) {
                deleteClient(m_connection, id);
                note("client %1 is deleted", id);
            }
            return;
        }
        logOn(machine);
    }

    void note(const char* text, const auto&... values)
    {
        m_history += fillText(text, values...).toStdString() + "\n";
    }

    void allLogOn()
    {
        for (Machine& machine : m_machines) {
            if (!m_hasFailed)
                logOn(machine);
        }
    }

private:
    // A plain remainder gives the same choices with every standard library, which
    // std::uniform_int_distribution doesn't promise. `count` must not be zero.
    unsigned pick(size_t count) { return unsigned(m_random() % count); }
    template <typename Values>
    typename Values::value_type& anyOf(Values& values)
    {
        return values[pick(size_t(values.size()))];
    }
    // The counter only rises, so an id never comes back: M1-7, M2-7 and so on in house 7.
    QString newMachineId() { return fillText("M%1-%2", ++m_machineIds, m_number); }

    ucgid_t clientNamed(const QString& name)
    {
        // Ignores case, and gives 0 when there is no such client.
        ZT::DatabaseQuery query(m_connection, "SELECT id FROM admin.user_clone_group "
                                              "WHERE lower(name) = lower(?)");
        query.addBindValue(name);
        return query.next() ? query.valueULongLong(0) : 0;
    }
    ucgid_t anyClient() { return clientNamed(anyOf(m_names)); }
    bool exists(ucgid_t client)
    {
        ZT::DatabaseQuery query(m_connection, "SELECT FROM admin.user_clone_group WHERE id = ?");
        query.addBindValue(client);
        return query.next();
    }

    void enter(const QString& name, const QString& serialOrMac)
    {
        ZT::DatabaseTransaction transaction("enters a client", m_connection);
        ClientContext context(m_connection, true);
        const CreatedClient created = createClient(
            context, {.name = name, .serial = serialOrMac, .platform = quint8(pick(2) ? 'L' : 0)});
        transaction.commit();
        note("%1 (%2) is entered: client %3", name, serialOrMac, created.id);
        // Only serial numbers are remembered for the check in logOn(). MAC addresses, known by
        // their colons, are left out.
        if (created.id && !serialOrMac.isEmpty() && !serialOrMac.contains(':'))
            m_serials[created.id] = serialOrMac;
        // The services give its certificate to that client.
        for (const PendingClients::Client& pending : context.takePending().clients) {
            // Newcomers that the new client has taken over are found by their machine id. Each
            // then awaits that client, but a machine behind a booster gets no certificate of its
            // own.
            for (Machine& machine : m_machines) {
                if (pending.record.deviceId() != machine.machineId)
                    continue;
                machine.awaited = created.id;
                if (!machine.isBehindBooster)
                    machine.certificateOwner = created.id;
            }
        }
    }

    void logOn(Machine& machine)
    {
        // Behind a booster certificateOwner stays 0, so such a machine proves nothing about itself
        // and is known only by what it says.
        const RequestSender sender{.provenId = machine.certificateOwner,
                                   .machineId = machine.machineId,
                                   .speaksForOthers = machine.isBehindBooster};
        const auto client = m_cache
                                .registerLogon({.name = machine.name,
                                                .machineId = machine.machineId,
                                                .serialOrMac = machine.serialOrMac,
                                                .platform = 'L'},
                                               "17.0", sender)
                                .client;
        const ucgid_t id = client ? client->ucg_id : 0;
        note("%1 logs on as %2%3: client %4", machine.machineId, machine.name,
             machine.isBehindBooster ? " by a booster" : "", id);
        // Refusal is allowed if the machine's last client has been deleted or if the client that
        // an administrator made of it exists. A machine that still has its client and awaits none
        // must be let in.
        if (!client)
            return expect(!exists(machine.client) || exists(machine.awaited), "locked out");
        // The client has been renamed and the machine still used another name. The comparison must
        // come before the next assignment, which makes the machine take the new name.
        if (machine.name != client->name && !client->prior_name.isEmpty())
            m_cache.queuePriorNameClear(id, client->prior_name);
        machine.name = client->name;
        if (!machine.isBehindBooster)
            machine.certificateOwner = id;

        // try_emplace() keeps the first entry. If M1-7 was the first to get client 40, a later
        // logon of M2-7 as client 40 fails here.
        expect(m_owners.try_emplace(id, machine.machineId).first->second == machine.machineId,
               "one client for two machines");
        const ucgid_t before = std::exchange(machine.client, id);
        // A machine may change its client only if the old one is gone, or if the old or the new
        // one is what an administrator made of it.
        expect(before == id || !exists(before) || machine.awaited == id ||
                   machine.awaited == before,
               "two clients for one machine");
        // A client entered with SN7 may go only to the machine that reports SN7. Clients entered
        // without a serial number aren't in the map and pass.
        const auto serial = m_serials.find(id);
        expect(serial == m_serials.end() || serial->second == machine.serialOrMac,
               "a client that was entered for another machine");
    }

    void expect(bool condition, const char* otherwise)
    {
        // The flag is set only when a condition fails, and only the first failure is reported,
        // with everything that happened in the house up to then.
        if (!condition && !std::exchange(m_hasFailed, true))
            ADD_FAILURE() << "House " << m_number << ": " << otherwise << "\n" << m_history;
    }

    const unsigned m_number;
    std::mt19937 m_random;
    ServerDBCache& m_cache;
    const ZT::DatabaseConnectionPtr m_connection;
    QStringList m_names;
    std::vector<Machine> m_machines;
    int m_machineIds = 0;
    std::map<ucgid_t, QString> m_owners;  // of each client, the first machine
    std::map<ucgid_t, QString> m_serials; // with which clients were entered
    std::string m_history;
    bool m_hasFailed = false;
};

class ClientLives : public testing::TestWithParam<bool> {
protected:
    // The parameter decides whether newcomers are put into the group by themselves; otherwise that
    // preference stays unset. The group is inserted before the first cycle, which lets the cache
    // read it.
    ClientLives()
    {
        database.run("INSERT INTO admin.user_clone_group (id, type, name) VALUES (12, 14, 'Lab')");
        gpb_server::Preferences preferences;
        if (GetParam())
            preferences.set_committed_auto_add_new_desktop_clients(kGroupOfNewcomers);
        setPrefs(preferences);
        cycle();
    }
    // Tasks of the cache may still be using the database, so they must be finished before the
    // members are destroyed.
    ~ClientLives() override { EXPECT_TRUE(cache.waitForTasks(std::chrono::seconds(60))); }

    void cycle()
    {
        // committed() may be called only after the commit, because it tells the cache that what
        // the cycle wrote is now in the database.
        ZT::DatabaseTransaction transaction("test", database.connection());
        Cycle cycle = cache.syncData();
        transaction.commit();
        cycle.committed();
    }

    TestDatabase database;
    ServerDBCache cache;
};

} // namespace

// CLIENT_LIVES="FIRST COUNT" tries other histories than those of every day.
TEST_P(ClientLives, NeverMixUpThreeMachines)
{
    // The default is 60 houses, numbered from 1. Setting "17 1" runs house 17 alone.
    const QStringList range = qEnvironmentVariable("CLIENT_LIVES", "1 60").split(' ');
    std::vector<House> houses;
    for (int i = 0; i < range.value(1).toInt(); ++i)
        houses.emplace_back(range[0].toUInt() + unsigned(i), cache, database.connection());
    const auto happens = [&](const char* what) {
        for (House& house : houses)
            house.note("-- %1", what);
    };

    // The division drops the last three digits: a start at 1234 gives the seed 1000, the same as a
    // start at 1000.
    std::mt19937 random(range[0].toUInt() / 1000 *
                        1000); // so that one house alone sees the same days
    for (int hour = 0; hour < 40; ++hour) {
        // All houses make their changes in one transaction, which is committed before a cycle or
        // an update of the model follows.
        ZT::DatabaseTransaction changes("changes", database.connection());
        for (House& house : houses)
            house.live();
        changes.commit();
        // One hour in six updates the model and two run a cycle. In the other three nothing
        // follows, so changes pile up and are seen together later.
        switch (random() % 6) {
        case 0:
            publishTables(database.connection());
            happens("the model is updated");
            break;
        case 1:
        case 2:
            cycle();
            happens("a cycle");
            break;
        }
    }
    // Three quieter days without administrators: every machine logs on, and the cycles before and
    // after the update let the cache and the model catch up. The checks in logOn() go on
    // meanwhile.
    for (int day = 0; day < 3; ++day) {
        for (House& house : houses)
            house.allLogOn();
        cycle();
        publishTables(database.connection());
        cycle();
        happens("a day has passed");
    }
    // No two users may share a client. The ids 5, 5, 7 and a null would give 3 - 2 = 1, as count()
    // passes over nulls.
    EXPECT_EQ(database.read("SELECT count(ucg_id) - count(DISTINCT ucg_id) FROM admin.user"), "0");
}

INSTANTIATE_TEST_SUITE_P(WithAndWithoutAutomaticAdding, ClientLives, testing::Bool());
