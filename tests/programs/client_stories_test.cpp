// Computers are replaced, renamed, copied and entered again, in the whole system. Each is
// afterwards the client that an administrator would say, or a newcomer that he sees.

#include "runtime/db/query.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/names/object_types.h"
#include "support/admin_server.h"
#include "support/client_server.h"
#include "support/device_certificates.h"
#include "support/model_update.h"
#include "ztmodel/clients.h"

#include <ranges>

namespace {

// The steps before the bar happen the same way each time. Those behind it are told once for each
// choice of steps that an update follows: three steps make 8 tellings, and all of them must have
// the same outcome.
struct Story {
    const char* what;
    // Whatever the model is updated after, of the steps behind the bar:
    //   enter NAME [MACHINE]   a client, by name alone or with the serial or address of a machine
    //   rename NAME NAME · delete NAME · duplicate NAME · archive NAME · restore NAME
    //   A on [NAME]            machine A logs on, after it was given the name
    //   A off · A boosted · A reinstalled · A copies B
    //   update · cycle
    const char* steps;
    // Of each machine that runs: the name of its client; "new" where administrators find it.
    const char* outcome;
};

// Names need to be unique just within a story, as each telling puts its own number before them.
// Machines A and B are known by a serial number, C and D by a network address. An outcome lists
// the running machines in the order of their letters, and "nobody" is a machine that is neither a
// client nor shown as a newcomer.
const Story kStories[] = {
    {"replaced, the old one renamed",
     "enter PC; update; A on PC | rename PC old; enter PC; B on PC", "A=old B=PC"},
    {"replaced, the old one deleted",
     "enter PC; update; A on PC; A off | delete PC; enter PC; B on PC", "B=PC"},
    {"renamed", "enter PC; update; A on PC | rename PC X; A on", "A=X"},
    {"renamed twice while it was away", "enter PC; update; A on PC | rename PC X; rename X Y",
     "A=Y"},
    {"the same behind a booster", "A boosted; enter PC; update; A on PC | rename PC X; rename X Y",
     "A=Y"},
    {"names swapped",
     "enter PC; enter Mac; update; A on PC; B on Mac | rename PC X; rename Mac PC; rename X Mac",
     "A=Mac B=PC"},
    {"deleted and entered again", "enter PC; update; A on PC | delete PC; enter PC; A on", "A=PC"},
    {"the same with its serial", "enter PC; update; A on PC | delete PC; enter PC A; A on", "A=PC"},
    {"duplicated", "enter PC; update; A on PC | duplicate PC; B on PC.1", "A=PC B=PC.1"},
    {"a duplicate under an earlier name",
     "enter PC.1; update | rename PC.1 X; enter PC.1; cycle; A on PC.1", "A=PC.1"},
    {"installed anew", "enter PC; update; A on PC | A reinstalled; A on", "A=new"},
    {"entered by name", "cycle | enter PC; A on PC", "A=PC"},
    {"entered with a serial number", "enter PC A | B on PC; A on PC", "A=PC B=new"},
    {"entered with an address", "enter PC C | D on PC; C on PC", "C=PC D=new"},
    {"taken in and renamed", "A on PC | enter PC; rename PC X; A on", "A=X"},
    {"an image of another one", "enter PC A; update; A on PC | B copies A; B on Copy",
     "A=PC B=new"},
    {"another has the new name", "enter PC; update; A on PC | rename PC X; B on X", "A=X B=new"},
    {"archived and restored", "enter PC; update; A on PC | archive PC; A on; restore PC", "A=PC"},
    {"archived", "enter PC; update; A on PC; archive PC | A on; A on", "A=nobody"},
};

// What a computer brings to a logon, and so all by which the server can recognise it. The steps of
// a story change these fields, and the next logon sends them.
struct Machine {
    QString name{}; // as it calls itself
    QString machineId{};
    QString serialOrMac{};
    quint64 certificate = 0; // serial number
    bool isBehindBooster = false;
    bool isRunning = false;
};

class System {
public:
    // The order is needed: the database rows and certificates exist before the client server
    // starts, and the server listens before anything talks to it. The condition in the last INSERT
    // lets it add its row, which names group 12 for newcomers, just when addsNewcomers is set.
    explicit System(bool addsNewcomers)
    {
        m_admin.system.database.run(
            fillText("INSERT INTO admin.preferences (id) VALUES (1);"
                     "INSERT INTO admin.user_clone_group (id, type, name) VALUES (12, 14, 'Lab');"
                     "INSERT INTO public.ios_preferences (key, value) "
                     "SELECT 'committed_auto_add_new_desktop_clients', '12' WHERE %1",
                     addsNewcomers));
        for (const char* kind : {"client", "booster"})
            m_admin.system.runTestCa(
                {"issue", kind, "--san", fillText("DNS:%1.nats.zephtor", kind)});
        m_certificates.emplace(folder(), "client");
        m_key = QSslKey(readFileContents(folder() + "/client.key"), QSsl::Ec);
        m_server.emplace("-s");
        EXPECT_TRUE(m_server->waitForLog("now listening"));
        m_bus.emplace(folder());
        m_console = m_admin.logOn(m_admin.openSessionWithAllKeys("anna"));
    }

    void cycle()
    {
        const auto finished = [&] { return m_server->log().count("syncData() finished"); };
        // Counted before the message is published, since a quick server could otherwise finish
        // before the count and the wait would never end well.
        const auto before = finished();
        m_bus->publish(nats_subjects::kServerUpdateModelFinished, "{}");
        EXPECT_TRUE(waitFor([&] { return finished() > before; }));
    }
    // The cycle makes the running server take in the model that was just updated.
    void update()
    {
        updateModel();
        cycle();
    }

    // The answer is dropped on purpose: a story is judged by its outcome, not by what single
    // requests return.
    void ask(gpb_server::AdminRequestType code, quint64 field,
             const gpb_server::UserClientGroupCloneData& entry)
    {
        gpb_server::UserClientGroupCloneDataList list;
        *list.add_userdata() = entry;
        (void)m_console->ask(code, {field}, serializeToByteArray(list));
    }

    // The client's id; 0 when it is refused.
    ucgid_t logOn(Machine& machine)
    {
        QSslSocket socket;
        // Behind a booster, the connection shows the booster's certificate, so the machine can be
        // told just by what the login message says. Otherwise it shows one of its own, issued for
        // its machine id and serial number.
        if (machine.isBehindBooster) {
            socket.setLocalCertificate(folder() + "/booster.crt");
            socket.setPrivateKey(folder() + "/booster.key", QSsl::Ec);
        } else {
            socket.setLocalCertificate(
                toQt(m_certificates->issue(machine.machineId.toUtf8(), machine.certificate)));
            socket.setPrivateKey(m_key);
        }
        socket.setPeerVerifyMode(QSslSocket::VerifyNone);
        socket.connectToHostEncrypted("127.0.0.1", 20017);
        gpb_client::Login login;
        login.set_client_name(machine.name.toStdString());
        login.set_fingerprint(machine.machineId.toStdString());
        login.set_serial_number(machine.serialOrMac.toStdString());
        login.set_client_version("17.0.0");
        login.set_root_free_space(1);
        socket.write(requestBytes("Z2BL", 0, serializeToByteArray(login)));
        gpb_client::LoginResponse answer;
        EXPECT_EQ(readFramedProtobufMessage(socket, answer, 20'000), FrameResult::Complete);
        // A refused machine keeps its name and gets no owner entry.
        if (answer.last_user_id() == 0)
            return 0;
        // The machine takes over the name that the server gives it. A later "A on" without a name
        // thus sends this one, as after a rename.
        machine.name = QString::fromStdString(answer.current_client_name());
        // Statements are collected here and run together by noteOwners(). The entry for a
        // certificate is deleted before it is inserted, so a certificate belongs to the client of
        // its latest logon.
        if (!machine.isBehindBooster) // what the web application does with the inventory's record
            m_owners += fillText("INSERT INTO generic_genericclient (id, zephtor_id) VALUES "
                                 "(%1, %1) ON CONFLICT DO NOTHING;"
                                 "DELETE FROM ztauth_clientcertificate WHERE serial_number = %2;"
                                 "INSERT INTO ztauth_clientcertificate (client_id, serial_number, "
                                 "pem_data) VALUES (%1, %2, '');",
                                 answer.last_user_id(), machine.certificate);
        return answer.last_user_id();
    }
    void noteOwners()
    {
        // The exchange empties the collection while handing it over, so no statement runs twice.
        if (!m_owners.isEmpty())
            m_admin.system.database.run(std::exchange(m_owners, {}));
    }

    // Gives the first column of the first row. Without a row the string is null, which
    // clientNamed() turns into 0, the id that stands for no client.
    QString read(const char* statement, const auto& value) const
    {
        ZT::DatabaseQuery query(ZT::DatabaseMgr::getConnection(), statement);
        query.addBindValue(value);
        return query.next() ? query.valueString(0) : QString();
    }
    ucgid_t clientNamed(const QString& name) const
    {
        return read("SELECT id FROM admin.user_clone_group WHERE lower(name) = lower(?)", name)
            .toULongLong();
    }

private:
    QString folder() const { return m_admin.system.certificates(); }

    AdminServer m_admin;
    std::optional<DeviceCertificates> m_certificates;
    QSslKey m_key;
    std::optional<ServerProcess> m_server;
    std::optional<BusPeer> m_bus;
    std::unique_ptr<ConsoleClient> m_console;
    QString m_owners;
};

// One story, with updates of the model after some of its steps. It has nothing to do with the
// others, which happen at the same time and share these updates.
class Telling {
public:
    // The bits of updates say after which steps behind the bar the model is updated, beginning
    // with the lowest. With three steps, 5 is binary 101: an update follows the first and the
    // third, but not the second.
    Telling(System& system, const Story& story, unsigned number, unsigned updates)
        : m_system(system), m_story(story), m_number(number), m_updates(updates)
    {
        const QStringList parts = QString(story.steps).split(" | ");
        for (const QString& step : parts[0].split("; "))
            add(step, false);
        // The bar itself ends a day, so an update lies between the two halves in each telling.
        m_days.emplace_back();
        for (const QString& step : parts[1].split("; ")) {
            add(step, updates & 1);
            updates >>= 1;
        }
        for (const char who : {'A', 'B', 'C', 'D'}) {
            const QString own = fillText("%1%2", QChar(who), number);
            // The number keeps the machines of different tellings apart. In telling 7, A has the
            // id MA7, the serial SNA7 and certificate 7065, as the letter counts 65. A
            // reinstallation adds 100, which stays clear of the other letters and of the next
            // telling's thousand.
            m_machines[who] = {.machineId = "M" + own,
                               .serialOrMac = who < 'C' ? "SN" + own : macAddress(who),
                               .certificate = 1000 * quint64(number) + quint64(who)};
        }
    }

    static unsigned countOfSteps(const Story& story)
    {
        // Counts separators: "rename PC X; A on" has one and so two steps.
        return unsigned(QString(story.steps).section(" | ", 1).count("; ")) + 1;
    }

    size_t days() const { return m_days.size(); }
    // Up to the next logon, after which a cycle follows. False when the day is over.
    bool goOn(size_t day)
    {
        // Steps are taken off the list as they are done, so the next call continues behind them. A
        // telling with fewer days than the others has nothing to do on the later ones.
        while (day < m_days.size() && !m_days[day].isEmpty()) {
            const QStringList words = m_days[day].takeFirst().split(' ');
            act(words);
            if (words[0] == "cycle" || words.value(1) == "on")
                return true;
        }
        return false;
    }
    void logOnAll()
    {
        for (Machine& machine : std::views::values(m_machines)) {
            if (machine.isRunning)
                m_system.logOn(machine);
        }
    }
    // Asking for the outcome logs each running machine on once more. The map is sorted by letter,
    // as the expected texts are.
    void expectOutcome()
    {
        QStringList outcome;
        for (auto& [who, machine] : m_machines) {
            if (machine.isRunning)
                outcome += fillText("%1=%2", QChar(who), clientOf(machine));
        }
        EXPECT_EQ(outcome.join(' ').toStdString(), m_story.outcome)
            << m_story.what << ", updates " << m_updates << ", number " << m_number;
    }

private:
    void add(const QString& step, bool isUpdated)
    {
        // An update isn't kept as a step: it closes the current day, and tellAll() updates the
        // model for everyone between two days.
        if (step != "update")
            m_days.back() += step;
        if (step == "update" || isUpdated)
            m_days.emplace_back();
    }
    QString macAddress(char who, QChar separator = ':') const
    {
        // The leading 1 keeps the number at ten hex digits. Separators are inserted from the
        // right, so that the places further left stay valid. In telling 3, C gives 3 * 16 + 67 =
        // 0x73, and thus 02:10:00:00:00:73.
        QString address = QString::number(0x10'0000'0000 + m_number * 16 + quint64(who), 16);
        for (int place = 8; place > 0; place -= 2)
            address.insert(place, separator);
        return "02" + (separator + address);
    }
    // Puts the telling's number first, as in "7-PC", since all tellings share one database.
    // clientOf() cuts it off again.
    QString named(const QString& word) const { return fillText("%1-%2", m_number, word); }

    void act(const QStringList& words)
    {
        gpb_server::UserClientGroupCloneData entry;
        // The client is looked up afresh at each step, because its name may have changed. The id
        // is 0 for a name that no client has, as when one is entered for the first time. Steps of
        // machines don't use the result.
        const ucgid_t client = words.size() > 1 ? m_system.clientNamed(named(words[1])) : 0;
        entry.set_id(client);
        if (words[0] == "enter") {
            entry.set_type(ItemType::Client);
            entry.set_name(named(words[1]).toStdString());
            entry.set_platform('L');
            if (words.size() > 2)
                entry.set_serialormac(typedSerial(words[2][0].toLatin1()).toStdString());
            m_system.ask(gpb_server::ZTS_NEW_USERS, 0, entry);
        } else if (words[0] == "duplicate") {
            m_system.ask(gpb_server::ZTS_DUPLICATE_USER, 0, entry);
        } else if (words[0] == "archive" || words[0] == "restore") {
            // The comparison gives the request's field: 1 archives, 0 restores.
            m_system.ask(gpb_server::ZTS_UCG_BATCH_CHANGE_STATE, words[0] == "archive", entry);
        } else if (words[0] == "rename") {
            // Renaming and deleting go straight to the database, without a request from the
            // console, so a running server can learn of them only from there.
            renameClient(ZT::DatabaseMgr::getConnection(), client, named(words[2]));
        } else if (words[0] == "delete") {
            deleteClient(ZT::DatabaseMgr::getConnection(), client);
        } else if (words[0] != "cycle") {
            live(m_machines.at(words[0][0].toLatin1()), words[1], words.value(2));
        }
    }
    // As somebody reads it from the back of the machine.
    QString typedSerial(char who) const
    {
        // Differs on purpose from what the machine reports: "sna7" for SNA7, and an address with
        // dashes for one with colons. The two must still be matched.
        return who < 'C' ? m_machines.at(who).serialOrMac.toLower() : macAddress(who, '-');
    }
    void live(Machine& machine, const QString& what, const QString& value)
    {
        if (what == "boosted") {
            machine.isBehindBooster = true;
        } else if (what == "reinstalled") {
            // A new system brings a new machine id and certificate, while the name and the serial
            // number stay.
            machine.machineId += "-again";
            machine.certificate += 100;
        } else if (what == "copies") { // with all that makes the other one
            // The copy takes over name, machine id, certificate and the rest, but the serial
            // number belongs to the hardware and is put back.
            const QString serial = machine.serialOrMac;
            machine = m_machines.at(value[0].toLatin1());
            machine.serialOrMac = serial;
        } else if (what == "off") {
            machine.isRunning = false;
        } else {
            // Without a name, the machine logs on with the one it last had.
            if (!value.isEmpty())
                machine.name = named(value);
            machine.isRunning = true;
            m_system.logOn(machine);
        }
    }

    QString clientOf(Machine& machine)
    {
        // A logon that is accepted tells the client's id, and its current name is read from the
        // database. A refused machine is "new" if it waits as a newcomer without a client, and
        // "nobody" otherwise.
        if (const ucgid_t id = m_system.logOn(machine))
            return m_system.read("SELECT name FROM admin.user_clone_group WHERE id = ?", id)
                .section('-', 1);
        return m_system.read("SELECT 'new' FROM admin.user WHERE new_user_flag = 1 "
                             "AND ucg_id IS NULL AND unique_machine_id = ?",
                             machine.machineId)
                       .isEmpty()
                   ? "nobody"
                   : "new";
    }

    System& m_system;
    const Story& m_story;
    const unsigned m_number;
    const unsigned m_updates;
    // Starts with one empty day, as add() appends to the last one.
    std::vector<QStringList> m_days{1}; // the model is updated at night
    std::map<char, Machine> m_machines;
};

void tellAll(bool addsNewcomers)
{
    System system(addsNewcomers);
    std::vector<Telling> tellings;
    for (const Story& story : kStories) {
        // Goes through all combinations of updates, 1 << n for n steps. The count of tellings so
        // far serves as the number that keeps their names and machines apart.
        for (unsigned updates = 0; updates < 1u << Telling::countOfSteps(story); ++updates)
            tellings.emplace_back(system, story, unsigned(tellings.size()), updates);
    }
    const auto goOn = [&](size_t day) {
        // Counting makes each telling go on. A search such as any_of would stop at the first that
        // returns true and leave the others behind.
        return std::ranges::count_if(tellings, [&](Telling& one) { return one.goOn(day); }) > 0;
    };
    const size_t days = std::ranges::max(tellings | std::views::transform(&Telling::days));
    for (size_t day = 0; day < days; ++day) {
        // In each round a telling gets as far as its next logon or cycle, so one cycle serves them
        // all. The owners are written before it, so that the server can find them in the database.
        // The last round may still carry out steps without a logon, and the update below then
        // follows them.
        while (goOn(day)) {
            system.noteOwners();
            system.cycle();
        }
        system.update();
    }
    // Two more days without steps, in which the running machines just log on, give the server and
    // the model time to settle before the outcome is compared.
    for (int day = 0; day < 2; ++day) {
        for (Telling& telling : tellings)
            telling.logOnAll();
        system.noteOwners();
        system.update();
    }
    for (Telling& telling : tellings)
        telling.expectOutcome();
}

} // namespace

TEST(ClientStories, EndAsAnAdministratorWouldSay)
{
    if (inOwnFolders(Network::Own))
        tellAll(false);
}

// Newcomers may now become clients in a group by themselves, yet the same table of outcomes
// applies, including the machines that it expects to stay "new".
TEST(ClientStories, EndTheSameWithAutomaticAdding)
{
    if (inOwnFolders(Network::Own))
        tellAll(true);
}
