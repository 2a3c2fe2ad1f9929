// Both server processes with a fleet, and with one ten times as large: what each phase of its day
// takes, and whether a single device is still answered meanwhile. At last the whole fleet reports
// once more while nobody else works, while administrators do, and with newcomers besides; and many
// devices log on at once that nobody knows.
//
//     bench_fleet [CLIENTS]    the smaller fleet, 25,000 unless told; a multiple of 250
#include "admindb/locks.h"
#include "bench/own_folders_main.h"
#include "bench/returning_fleet.h"
#include "bench/tls_yardsticks.h"
#include "runtime/db/query.h"
#include "runtime/db/transaction.h"
#include "runtime/names/object_types.h"
#include "runtime/settings.h"
#include "support/admin_server.h"
#include "support/client_server.h"
#include "support/device_certificates.h"
#include "support/filesets.h"
#include "support/message_text.h"
#include "support/published_content.h"
#include "support/smart_groups.h"
#include "transport/request.h"
#include "ztdevice/exchange.h"

#include <future>
#include <span>
#include <thread>

#include <sys/resource.h>

namespace {

using namespace std::chrono_literals;

// Runs one fleet's day from start to shutdown in measure, first for the smaller fleet and then for
// the larger, and run prints both side by side. Client n has the id 100,000 + n throughout:
// populate writes it, Booster sends it, and the answers are checked against it. Four boosters
// relay for the fleet while two sampling threads note how long a lone device waits and how old the
// cycle's transaction is. Figures gathers all results, and its phases must come in the same order
// in both runs because run pairs them by index.
constexpr int kFirstClient = 100'000;
// Groups, smart groups and clients have id ranges of their own. With 250,000 clients the groups
// take 10,000 to 10,999, the smart groups 5000 to 5199 and the clients 100,000 to 349,999.
constexpr int kFirstGroup = 10'000;
constexpr int kFirstSmartGroup = 5000;
constexpr int kClientsInAGroup = 250;
constexpr int kSmartGroups = 200;
constexpr int kFilesets = 500;
constexpr int kFilesetsOfAClient = 10;
constexpr int kBoosters = 4;   // and as many IO threads
constexpr int kArchived = 100; // the last clients, which administrators lock out at last
constexpr quint16 kPort = 20017;
// Also the server's socketCount, and a third of the limit of open files that main sets.
constexpr int kReturning = 25'000; // devices that come back at the same moment, at most
// Must stay below 1,000,000, the distance between the certificate serial numbers of the two kinds
// of strangers.
constexpr int kStrangers = 50'000;
constexpr int kReporting = 1000; // known devices, while the strangers wait
constexpr int kPatienceMs = 600'000;

void require(bool condition, const char* otherwise)
{
    if (!condition)
        throw std::runtime_error(otherwise);
}

// Takes a copy, so that sorting leaves the caller's samples in the order of their time. The share
// must be below 1 and the values not empty, or at() throws: 0.99 of 100 values is index 99, the
// last one. Unanswered requests count as INFINITY and so sort to the end.
double quantile(std::vector<double> values, double share)
{
    std::ranges::sort(values);
    return values.at(size_t(share * double(values.size())));
}

// The ids of the filesets. A group's clients get ten in a row, and each is in one smart group.
std::vector<quint32> populate(TestDatabase& database, int clients)
{
    // Each revision gets the id of its fileset, so one list of ids serves for both. The order in
    // which string_agg joins them doesn't matter, as the associations below use positions in this
    // list.
    std::vector<quint32> filesets;
    for (const QString& id :
         database
             .read(
                 fillText("WITH f AS (INSERT INTO admin.fileset (name, sub_type, parent_id) "
                          "SELECT 'Fileset ' || n, 17, 99 FROM generate_series(1, %1) n "
                          "RETURNING id), r AS (INSERT INTO admin.fileset_revision "
                          "(id, fileset_id, name, is_default) SELECT id, id, 'First', true FROM f "
                          "RETURNING id) SELECT string_agg(id::text, ' ') FROM r",
                          kFilesets))
             .split(' '))
        filesets.push_back(id.toUInt());
    QString smartGroups;
    // The hyphen ends the number: "Lab1-" matches Lab1-201 but not Lab10-210, which keeps each
    // client in exactly one smart group. The wait for as many memberships as clients relies on
    // that.
    for (int i = 0; i < kSmartGroups; ++i)
        smartGroups += smartGroup(kFirstSmartGroup + i,
                                  allOf({rule("client_name", "begins", fillText("Lab%1-", i))}));
    database.run(smartGroups);
    // Client 201 becomes Lab1-201 with the machine id M100201, in group 10,000 because 201 / 250
    // is 0. A number of clients that isn't a multiple of 250 would leave the last ones with a
    // parent that was not inserted. The explicit ids don't move the sequence, so setval does:
    // after 25,000 clients the next id is 125,001.
    database.run(fillText(
        "INSERT INTO admin.preferences (id) VALUES (1);"
        "INSERT INTO admin.user_clone_group (id, type, name) "
        "SELECT %3 + g, 14, 'Site ' || g FROM generate_series(0, %1 / %4 - 1) g;"
        "INSERT INTO admin.user_clone_group (id, type, name, parent_id) "
        "SELECT %2 + n, 13, 'Lab' || mod(n, %5) || '-' || n, %3 + n / %4 "
        "FROM generate_series(0, %1 - 1) n;"
        "INSERT INTO admin.user (id, ucg_id, name, unique_machine_id, platform, state, "
        "new_user_flag) SELECT id, id, name, 'M' || id, 'L', 0, 0 FROM admin.user_clone_group "
        "WHERE type = 13;"
        "SELECT setval(pg_get_serial_sequence('admin.user', 'id'), %2 + %1);"
        "INSERT INTO public.generic_genericclient (id, zephtor_id) SELECT id, id FROM admin.user;"
        "INSERT INTO public.generic_genericdesktopclient (genericclient_ptr_id) "
        "SELECT id FROM admin.user",
        clients, kFirstClient, kFirstGroup, kClientsInAGroup, kSmartGroups));
    // Group g gets the positions from g * 10 on, wrapped at 500: group 0 has the first ten
    // filesets, and so has group 50. ANALYZE comes last, when all rows are there, so that the
    // planner knows the real sizes.
    database.run(
        fillText("INSERT INTO admin.association (user_group_id, fileset_or_group_id) "
                 "SELECT %2 + g, ('%3'::bigint[])[1 + mod(g * %4 + i, %5)] "
                 "FROM generate_series(0, %1 - 1) g, generate_series(0, %4 - 1) i; ANALYZE",
                 clients / kClientsInAGroup, kFirstGroup, ZT::idArray(filesets), kFilesetsOfAClient,
                 kFilesets));
    return filesets;
}

// Says that the device has model version 1, so the same bytes suit every phase.
QByteArray tickleOf(int client)
{
    gpb_client::Tickle tickle;
    tickle.set_user_id(quint64(kFirstClient + client));
    tickle.set_model_version(1);
    return requestBytes("ZTtk", 0, serializeToByteArray(tickle));
}

// A session that relays for one client after the other. Every answer is checked.
class Booster {
public:
    // The session request has to be answered before anything is relayed, or its answer would be
    // taken for that of the first client. The socket belongs to the thread that creates it, which
    // is why relay builds each booster inside its own task.
    Booster()
    {
        const QString identity = certificatesPath() + "/booster";
        m_socket.setLocalCertificate(identity + ".crt");
        m_socket.setPrivateKey(identity + ".key", QSsl::Ec);
        m_socket.setPeerVerifyMode(QSslSocket::VerifyNone);
        m_socket.connectToHostEncrypted("127.0.0.1", kPort);
        require(m_socket.waitForEncrypted(kPatienceMs), "a booster can't connect");
        const DeviceRequest session = makeRequest({"ZBSI"});
        m_socket.write(session.bytes());
        readAnswer(session, m_socket, kPatienceMs);
    }

    void logOn(int client)
    {
        // Must spell the name and the machine id just as populate stored them. The same id in the
        // answer then proves that the server recognised the computer and didn't take it for a new
        // one.
        const QString name = fillText("Lab%1-%2", client % kSmartGroups, client);
        require(idAfterLogon(name, "M" + std::to_string(kFirstClient + client)) ==
                    quint64(kFirstClient + client),
                "a logon is refused");
    }

    // A computer that nobody knows.
    void askToJoin(int number)
    {
        // An id of 0 is the expected answer here: the computer isn't accepted on the spot.
        require(idAfterLogon(fillText("New-%1", number), "N" + std::to_string(number)) == 0,
                "a stranger is let in");
    }

    int tickle(int client) // the model number
    {
        m_socket.write(tickleOf(client));
        return read<gpb_client::TickleResponse>().last_model_version();
    }

    std::vector<quint32> fetchManifest(int client) // its revisions
    {
        const DeviceRequest request =
            makeRequest({"dlFI:M", fillText("id=%1", kFirstClient + client), "form=message"});
        m_socket.write(request.bytes());
        // Two parts follow each other on the socket: the reply header, whose size must not be 0,
        // and then the framed manifest. Both have to be read in full, or the next request would
        // find the rest.
        BoosterReply header(request.header);
        require(readBoosterReply(m_socket, header) > 0, "no manifest");
        const auto manifest = read<gpb_client::UserManifest>();
        require(manifest.filesets_size() == kFilesetsOfAClient, "a manifest is wrong");
        std::vector<quint32> revisions;
        for (const auto& fileset : manifest.filesets())
            revisions.push_back(fileset.revision_id());
        return revisions;
    }

    // Reports all given revisions at the same version. The version ends up in fileset_version, so
    // a number not used before lets the caller count just the rows of this report.
    void report(int client, const std::vector<quint32>& revisions, int version)
    {
        gpb_client::FilesetStatusList list;
        list.set_ucgid(quint64(kFirstClient + client));
        for (const quint32 revision : revisions) {
            gpb_client::FilesetStatus& status = *list.add_filesetstatus();
            status.set_fs_revision_id(revision);
            status.set_version(quint32(version));
            status.set_status(4);
            status.add_scripts()->set_file_id(revision);
        }
        m_socket.write(requestBytes("fsV2", 0, serializeToByteArray(list)));
        // The acknowledgement is awaited and skipped unread, which leaves the socket ready for the
        // next answer. It doesn't tell whether the rows are in the database yet, so measure counts
        // them there.
        require(waitForAvailable(m_socket, sizeof(ServerReply), kPatienceMs), "no acknowledgement");
        m_socket.skip(sizeof(ServerReply));
    }

private:
    quint64 idAfterLogon(const QString& name, const std::string& machineId) // 0: refused
    {
        gpb_client::Login login;
        login.set_client_name(name.toStdString());
        login.set_fingerprint(machineId);
        login.set_root_free_space(1 << 30);
        m_socket.write(requestBytes("Z2BL", 0, serializeToByteArray(login)));
        return read<gpb_client::LoginResponse>().last_user_id();
    }

    template <typename Message>
    Message read()
    {
        Message message;
        require(readFramedProtobufMessage(m_socket, message, kPatienceMs) == FrameResult::Complete,
                "no answer");
        return message;
    }

    QSslSocket m_socket;
};

// Deals the clients out in turn: of clients 0 to 9, booster 0 takes 0, 4 and 8, and booster 1
// takes 1, 5 and 9. Tasks run at the same time, so whatever ask shares between clients must bear
// that. With 0 clients the sessions are opened and nothing is asked.
void relay(int clients, const std::function<void(Booster&, int client)>& ask)
{
    std::vector<std::future<void>> boosters;
    for (int first = 0; first < kBoosters; ++first)
        boosters.push_back(std::async(std::launch::async, [=] {
            Booster booster;
            for (int client = first; client < clients; client += kBoosters)
                ask(booster, client);
        }));
    // get() throws again what a booster threw. The futures come from std::async, so their
    // destructors still wait for the remaining boosters and none outlives this call.
    for (auto& booster : boosters)
        booster.get();
}

// Seconds until a device on a new connection is answered; for ever when it isn't. It has an address
// of its own, while all others sit behind one.
double timeOfOneDevice(SSL_CTX* context)
{
    const auto start = Clock::now();
    return Client(context, kPort, INADDR_LOOPBACK + 256).ask(tickleOf(0), {}, 4)
               ? secondsSince(start)
               : INFINITY;
}

// Seconds for which the transaction has lasted that has the cycle's lock for itself.
double ageOfCycle()
{
    // Sessions that hold the lock in a shared mode or still wait for it are left out. Without a
    // holder min() is null and the result 0. clock_timestamp() is used because now() would stand
    // still at the start of the asking transaction. The largest of many samples comes close to the
    // length of the longest cycle.
    ZT::DatabaseQuery query(
        ZT::DatabaseMgr::getConnection(),
        "SELECT COALESCE(extract(epoch FROM clock_timestamp() - min(xact_start)), 0) "
        "FROM pg_stat_activity WHERE datname = current_database() AND pid IN ("
        "  SELECT pid FROM pg_locks WHERE locktype = 'advisory' AND objid = ? AND granted "
        "  AND mode = 'ExclusiveLock')");
    query.addBindValue(kCycleLock);
    query.exec();
    query.next();
    return query.value(0).toDouble();
}

// Adds a value every 20 ms, for as long as it lives.
std::jthread sample(const std::function<double()>& measure, std::vector<double>& values)
{
    // The thread writes to values without a lock, so they must outlive it and may be read only
    // once it has been joined, which the destructor of the jthread does. An exception from measure
    // would end the whole program.
    return std::jthread([measure, &values](const std::stop_token& stop) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(20ms))
            values.push_back(measure());
    });
}

// Seconds that the slowest request takes of an administrator who locks, archives, adds and
// duplicates clients; for ever when one is refused.
double timeOfAdministrator(ConsoleClient& console, int clients)
{
    using namespace gpb_server;
    // Shared by both administrators, all rounds and both fleets, so no two calls add a client of
    // the same name.
    static std::atomic<int> number{0};
    const int round = ++number;
    UserStatusDataResponse unlocked;
    UserClientGroupCloneDataList tracked, archived, added, duplicated;
    for (int i = 0; i < kArchived; ++i) {
        // The remainder keeps these clients clear of the last 100, which are archived below. With
        // 25,000 clients, round 1 takes 977 to 1076, and round 26 wraps around to 502 and onward,
        // as 25,402 - 24,900 is 502. There must be more than 100 clients.
        const quint64 id = quint64(kFirstClient + (round * 977 + i) % (clients - kArchived));
        unlocked.add_userstatus()->set_ucgid(id);
        tracked.add_userdata()->set_id(id);
        archived.add_userdata()->set_id(quint64(kFirstClient + clients - kArchived + i));
    }
    UserClientGroupCloneData& client = *added.add_userdata();
    client.set_id(0);
    client.set_type(ItemType::Client);
    client.set_parent_id(kFirstGroup);
    client.set_name("Added-" + std::to_string(round));
    duplicated.add_userdata()->set_id(quint64(kFirstClient + round % clients));

    // The tuples refer to the messages instead of copying them, so messages of different types fit
    // into one array. They have to live until the loop is through.
    const std::tuple<AdminRequestType, quint64, const google::protobuf::MessageLite&> requests[] = {
        {ZTS_SERVER_LOCK_UNLOCK_CLIENT, 0, unlocked},
        {ZTS_UCG_BATCH_CHANGE_STATE, 0, tracked},
        {ZTS_UCG_BATCH_CHANGE_STATE, 1, archived},
        {ZTS_NEW_USERS, 0, added},
        {ZTS_DUPLICATE_USER, 0, duplicated}};
    double longest = 0;
    for (const auto& [code, field, message] : requests) {
        const auto start = Clock::now();
        const auto answer = console.ask(code, {field}, serializeToByteArray(message));
        if (!answer || answer->result() != 0) {
            // A printed 0 means that no answer came, since an answer with the result 0 doesn't get
            // here.
            std::printf("%s: %d\n", AdminRequestType_Name(code).c_str(),
                        answer ? answer->result() : 0);
            // A value and not an exception, because this runs in a thread of sample. It then shows
            // up as the longest request of the round.
            return INFINITY;
        }
        longest = std::max(longest, secondsSince(start));
    }
    return longest;
}

// One round in which all devices log on, tickle and report.
struct Round {
    // Also the name of the phase and of the line in the report.
    const char* name;
    bool hasAdministrators;
    int newcomers;
    double longestCycle = 0, longestRequest = 0;
};

// Devices that nobody knows log on at once, each with a certificate of its own.
struct Strangers {
    // Begins each machine id and is searched for with LIKE, so neither name may be the beginning
    // of the other.
    const char* name;
    bool join;
    bool shareSerial;
    // The report subtracts idleCycle, measured just before they come, from longestCycle.
    double longestCycle = 0, idleCycle = 0;
    double device = 0; // within what time 99 of 100 others are answered meanwhile

    QByteArray machineId(int number) const { return name + QByteArray::number(number); }

    void comeBack(const DeviceCertificates& certificates, SSL_CTX* context) const
    {
        const auto logOn = [&](SSL* connection, int number) {
            const QByteArray machine = machineId(number);
            // Strangers who wait count from 1,000,000 and those who join from 2,000,000, so no two
            // of them have a certificate with the same serial number. Coming back a second time
            // yields the same numbers again.
            const quint64 serialNumber = quint64(number) + (join ? 2 : 1) * 1'000'000;
            SSL_use_certificate(connection, certificates.issue(machine, serialNumber).get());
            gpb_client::Login login;
            login.set_client_name(machine.toStdString());
            login.set_fingerprint(machine.toStdString());
            // Either all 50,000 claim one and the same serial number, and only their machine ids
            // tell them apart, or each has its own.
            login.set_serial_number(shareSerial ? "Default string" : machine.toStdString());
            login.set_root_free_space(1);
            return requestBytes("Z2BL", 0, serializeToByteArray(login));
        };
        const int attempts = ReturningFleet(context, kPort, logOn).comeBack(kStrangers, kBoosters);
        std::printf("%d strangers came with %d connections\n", kStrangers, attempts);
    }
};

struct Figures {
    const std::shared_ptr<SSL_CTX> context{clientContext(certificatesPath()), SSL_CTX_free};
    // In the order in which they ran. A phase whose work throws isn't entered.
    std::vector<std::pair<const char*, double>> phases; // in seconds
    std::vector<Round> rounds{{"all report, nobody else works", false, 0},
                              {"all report, administrators work", true, 0},
                              {"all report, and newcomers", true, 250}};
    std::vector<Strangers> strangers{{"strangers, who wait", false, true},
                                     {"strangers, who join", true, false}};
    int deadlocks = 0;
    std::vector<double> idleDevice, device, cycleAges;
    qint64 clientServerKiB = 0, adminServerKiB = 0;

    void time(const char* phase, const std::function<void()>& work)
    {
        const auto start = Clock::now();
        work();
        phases.emplace_back(phase, secondsSince(start));
    }
    // Both samplers stop and are joined when this returns, after time has taken its measure.
    // Waiting for them is therefore not part of the phase, and the samples may be read afterwards
    // without a lock.
    void watch(const char* phase, const std::function<void()>& work)
    {
        const std::jthread devices =
            sample([this] { return timeOfOneDevice(context.get()); }, device);
        const std::jthread cycles = sample(ageOfCycle, cycleAges);
        time(phase, work);
    }
};

// The table may carry a WHERE clause. The count must match exactly, so rows beyond it would use up
// the patience, too. Looking every 200 ms makes a phase that ends here up to that much longer.
void waitForCount(TestDatabase& database, const QString& table, int count)
{
    const auto start = Clock::now();
    while (database.read("SELECT count(*) FROM " + table).toInt() != count) {
        require(secondsSince(start) < kPatienceMs / 1000, "rows are missing");
        std::this_thread::sleep_for(200ms);
    }
}

void publish()
{
    QProcess model;
    model.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    model.start(buildPath("bin/ztmodel"), {"update"});
    require(model.waitForFinished(kPatienceMs) && model.exitCode() == 0, "no model update");
}

Figures measure(int clients)
{
    // Both fleets use the same folders, so what the earlier run left must go before anything
    // starts.
    QDir(defaultServerBasePath()).removeRecursively();
    QDir(logFolderPath()).removeRecursively();
    const auto settings = createSettings(QSettings::SystemScope, "zephtor", "ztxserver");
    settings->setValue("ioThreadCount", kBoosters);
    settings->setValue("socketCount", kReturning);
    // The servers are processes of their own and read the settings from disk, so they have to be
    // written before these start.
    settings->sync();
    AdminServer admin;
    TestDatabase& database = admin.system.database;
    admin.system.runTestCa({"issue", "booster", "--san", "DNS:booster.nats.zephtor"});
    require(initServerPaths(defaultServerBasePath()), "no data folder");
    writeFork(serverPaths().logLevelFile, "10");
    const std::vector<quint32> filesets = populate(database, clients);
    // Needs the populated database, and comes before the client server starts, so that the server
    // finds a model of this fleet.
    publish();

    Figures figures;
    // Lives outside the lambda, because the server is started inside a timed phase and serves
    // until the end. Declared after the admin server, it is also destroyed before it.
    std::optional<ServerProcess> server;
    figures.time("start, with all smart groups", [&] {
        require(server.emplace("-s").waitForLog("now listening", kPatienceMs), "no start");
    });
    waitForCount(database, "admin.smart_group_membership", clients);
    // The yardstick for the waiting times under load: 100 samples, of which run takes the median.
    // Here each one must be answered.
    while (figures.idleDevice.size() < 100) {
        figures.idleDevice.push_back(timeOfOneDevice(figures.context.get()));
        require(figures.idleDevice.back() < INFINITY, "a device isn't answered");
        std::this_thread::sleep_for(20ms);
    }

    figures.watch("all come back at once", [&] {
        // The number is capped, so with 25,000 and 250,000 clients the same 25,000 devices come in
        // both runs. All of them use the booster's certificate and ask for client 0.
        const int devices = std::min(clients, kReturning);
        const std::shared_ptr<SSL_CTX> booster(clientContext(certificatesPath(), "booster"),
                                               SSL_CTX_free);
        const int attempts = ReturningFleet(booster.get(), kPort, [](SSL*, int) {
                                 return tickleOf(0);
                             }).comeBack(devices, kBoosters);
        std::printf("%d devices came back with %d connections\n", devices, attempts);
    });
    figures.watch("logons", [&] { relay(clients, &Booster::logOn); });
    figures.watch("tickles", [&] { relay(clients, &Booster::tickle); });
    // Remembered before the upload. Only a higher number afterwards shows that devices hear of the
    // new model.
    const int model = Booster().tickle(0);
    uploadFile(database, filesets.front(), "news", "another");
    figures.time("model update by the stand-in", publish);
    figures.watch("until devices are told of it", [&] {
        require(waitFor([&] { return Booster().tickle(0) > model; }, kPatienceMs), "no new model");
    });
    // Has its full size before the boosters start. Each then writes only to the elements of its
    // own clients, so no lock is needed.
    std::vector<std::vector<quint32>> revisions(clients);
    figures.watch("manifests", [&] {
        relay(clients, [&](Booster& booster, int n) { revisions[n] = booster.fetchManifest(n); });
    });
    // A few devices at first, as everywhere: the database keeps the plans that suit them.
    const auto reportAll = [&](int devices, int version) {
        relay(devices, [&](Booster& booster, int n) { booster.report(n, revisions[n], version); });
        // Or half a minute's wait for the next cycle would be all that is measured.
        BusPeer(certificatesPath()).publish(nats_subjects::kServerUpdateModelFinished, "{}");
        // One row for each client and fileset: 25,000 clients make 250,000 rows.
        waitForCount(database, fillText("admin.user_status WHERE fileset_version = %1", version),
                     devices * kFilesetsOfAClient);
    };
    for (const int version : {1, 2}) {
        reportAll(kBoosters, version);
        database.run("ANALYZE admin.user_status, admin.user_status_scripts");
    }
    figures.watch("statuses, until all are written", [&] { reportAll(clients, 3); });

    const QString key = admin.openSessionWithAllKeys("anna");
    const auto console = admin.logOn(key);
    const auto read = [&](gpb_server::AdminRequestType code) {
        // value() throws when no answer comes. More bytes than clients is a rough check that the
        // list isn't nearly empty.
        const ConsoleAnswer answer = console->ask(code).value();
        require(answer.result() == 0 && answer.data.size() > clients, "a console's list is short");
    };
    figures.watch("a console's tree", [&] { read(gpb_server::ZTS_GET_ALL_USERS_AND_GROUPS); });
    figures.watch("a console's statuses",
                  [&] { read(gpb_server::ZTS_SERVER_GET_ALL_CLIENT_STATS); });
    // Versions 1 to 3 are used up above. The rounds take 4, 5 and 6, so each waits for rows of its
    // own.
    for (int version = 4; Round & round : figures.rounds) {
        // Somebody has looked at something, and left the session open.
        const auto forgotten = ZT::DatabaseMgr::createConnection("forgotten session", false);
        ZT::DatabaseTransaction open({}, forgotten);
        std::vector<double> requests[2];
        std::vector<std::jthread> administrators;
        if (round.hasAdministrators) {
            // The isolation level has to be set before the first query of the transaction. The
            // count then takes a snapshot that lasts until the round ends, and until then vacuum
            // can't remove rows that others update or delete. Without administrators the session
            // stays open but runs no query.
            forgotten->execute("SET TRANSACTION ISOLATION LEVEL REPEATABLE READ; "
                               "SELECT count(*) FROM admin.user");
            // One list for each administrator, because sample writes without a lock. The threads
            // are declared after the lists and so are gone before them, even when something
            // throws.
            for (std::vector<double>& times : requests)
                administrators.push_back(sample(
                    [&] {
                        // Created at the first call in each thread and kept for the later ones, so
                        // logging on isn't part of the measured requests.
                        const thread_local auto console = admin.logOn(key);
                        return timeOfAdministrator(*console, clients);
                    },
                    times));
        }
        // The ages of all phases are in one list. Those from this position on belong to this
        // round.
        const size_t seen = figures.cycleAges.size();
        figures.watch(round.name, [&] {
            // Leaves out the 100 clients that administrators archive, and does so in the first
            // round as well, so that the rounds can be compared.
            relay(clients - kArchived, [](Booster& booster, int n) {
                booster.logOn(n);
                booster.tickle(n);
            });
            relay(round.newcomers, &Booster::askToJoin);
            reportAll(clients - kArchived, version++);
        });
        // Joins the threads. The lists mustn't be read before.
        administrators.clear();
        for (const std::vector<double>& times : requests) {
            if (!times.empty())
                round.longestRequest = std::max(round.longestRequest, std::ranges::max(times));
        }
        round.longestCycle = std::ranges::max(std::span(figures.cycleAges).subspan(seen));
    }

    admin.system.runTestCa({"issue", "stranger", "--san", "DNS:client.nats.zephtor"});
    const DeviceCertificates certificates(certificatesPath(), "stranger");
    const std::shared_ptr<SSL_CTX> stranger(clientContext(certificatesPath(), "stranger"),
                                            SSL_CTX_free);
    // One after the other, without the half minute between them.
    const auto cyclesUntil = [&](const std::function<bool()>& condition) {
        // One connection serves for all messages, each of which asks for a cycle. The condition is
        // checked first, so nothing is sent if it already holds.
        BusPeer peer(certificatesPath());
        for (const auto start = Clock::now(); !condition(); std::this_thread::sleep_for(500ms)) {
            require(secondsSince(start) < kPatienceMs / 1000, "strangers wait in vain");
            peer.publish(nats_subjects::kServerUpdateModelFinished, "{}");
        }
    };
    for (Strangers& strangers : figures.strangers) {
        // The setting stays in the database for the rest of the run, so the strangers who wait
        // have to come before those who join.
        if (strangers.join)
            database.run(fillText("INSERT INTO public.ios_preferences (key, value) VALUES "
                                  "('committed_auto_add_new_desktop_clients', '%1')",
                                  kFirstGroup));
        const auto longestCycle = [&](const char* phase, const std::function<void()>& work) {
            const size_t seen = figures.cycleAges.size();
            figures.watch(phase, work);
            return std::ranges::max(std::span(figures.cycleAges).subspan(seen));
        };
        // What a cycle takes after all that went before, but without new strangers.
        strangers.idleCycle = longestCycle("cycles for ten seconds", [&] {
            const auto start = Clock::now();
            cyclesUntil([&] { return secondsSince(start) > 10; });
        });
        // Set aside and put back below, so that waiting times during the rush go into the
        // strangers' own figure and not into that of the whole day.
        const auto others = std::exchange(figures.device, {});
        strangers.longestCycle = longestCycle(strangers.name, [&] {
            strangers.comeBack(certificates, stranger.get());
            cyclesUntil([&] {
                // Those who merely wait have a row in admin.user, too, so one condition suits both
                // kinds.
                return database
                           .read(fillText("SELECT count(*) FROM admin.user "
                                          "WHERE unique_machine_id LIKE '%1%'",
                                          strangers.name))
                           .toInt() == kStrangers;
            });
        });
        strangers.device = quantile(std::exchange(figures.device, others), 0.99);
    }
    // PostgreSQL counts for the whole database, so this includes deadlocks after which a server
    // simply tried again.
    figures.deadlocks = database
                            .read("SELECT deadlocks FROM pg_stat_database "
                                  "WHERE datname = current_database()")
                            .toInt();
    // Read while the processes still run, and before the last rush, which belongs to the test of
    // the shutdown.
    figures.clientServerKiB = server->peakMemoryKiB();
    figures.adminServerKiB = admin.process.peakMemoryKiB();

    figures.strangers.front().comeBack(certificates, stranger.get());
    // Higher than all versions before, so only the last reports are counted.
    constexpr int kLastVersion = 100;
    const int reporting = std::min(clients, kReporting);
    relay(reporting,
          [&](Booster& booster, int n) { booster.report(n, revisions[n], kLastVersion); });
    // Sent as soon as the reports are acknowledged, without waiting for a cycle. Some may not be
    // written yet, and the server has to do it before it ends.
    server->signal(SIGTERM);
    require(server->waitForEnd(kPatienceMs) == 0, "the client server doesn't end in order");
    // Counted once and without patience, since the process that could still write is gone: 1000
    // devices must have left 10,000 rows.
    require(database.read(fillText("SELECT count(*) FROM admin.user_status "
                                   "WHERE fileset_version = %1",
                                   kLastVersion))
                    .toInt() == reporting * kFilesetsOfAClient,
            "reports are lost");
    return figures;
}

void run(int clients)
{
    // The first run is over, its servers included, before the second clears the same folders.
    const Figures small = measure(clients), large = measure(10 * clients);
    std::printf("%-34s %8d %8d  clients\n", "", clients, 10 * clients);
    for (size_t i = 0; i < small.phases.size(); ++i) {
        const double few = small.phases[i].second, many = large.phases[i].second;
        std::printf("%-34s %8.2f %8.2f  s: %.1f times (goal: at most 12)\n", small.phases[i].first,
                    few, many, many / few);
    }
    std::printf("%-34s %8.2f %8.2f  s\n", "longest cycle", std::ranges::max(small.cycleAges),
                std::ranges::max(large.cycleAges));
    // Ten times the clients less the clients themselves leaves nine times as many: with 25,000, a
    // difference of 1,800,000 KiB over 225,000 further clients is 8 KiB each.
    std::printf("%-34s %8lld %8lld  MiB: %.1f KiB a further client (goal: at most 8)\n",
                "client server's peak memory", small.clientServerKiB / 1024,
                large.clientServerKiB / 1024,
                double(large.clientServerKiB - small.clientServerKiB) / (9 * clients));
    std::printf("%-34s %8lld %8lld  MiB\n", "admin server's peak memory",
                small.adminServerKiB / 1024, large.adminServerKiB / 1024);
    for (size_t i = 0; i < small.rounds.size(); ++i) {
        const Round &few = small.rounds[i], &many = large.rounds[i];
        // Each fleet is compared with its own first round. If that had a longest cycle of 3 s, one
        // of 5.4 s prints as 1.8 times.
        std::printf("%-34s %8.2f %8.2f  s the longest cycle: %.1f and %.1f times the first%s\n",
                    few.name, few.longestCycle, many.longestCycle,
                    few.longestCycle / small.rounds[0].longestCycle,
                    many.longestCycle / large.rounds[0].longestCycle,
                    few.newcomers ? "" : " (goal: at most 2)");
        if (few.hasAdministrators)
            std::printf("%-34s %8.2f %8.2f  s (goal for 25,000 clients: at most %d)\n",
                        "  longest request of a console", few.longestRequest, many.longestRequest,
                        few.newcomers ? 6 : 2);
    }
    for (size_t i = 0; i < small.strangers.size(); ++i) {
        const Strangers &few = small.strangers[i], &many = large.strangers[i];
        // A longest cycle of 4.5 s after an idle one of 1.5 s prints as 3 s.
        std::printf("%-34s %8.2f %8.2f  s that the longest cycle lasts longer (goal: at most 5)\n",
                    few.name, few.longestCycle - few.idleCycle, many.longestCycle - many.idleCycle);
        std::printf("%-34s %8.2f %8.2f  s for 99 of 100 new connections of others\n", "",
                    few.device, many.device);
    }
    std::printf("%-34s %8d %8d  (goal: none)\n", "deadlocks", small.deadlocks, large.deadlocks);
    for (const Figures* one : {&small, &large}) {
        // Of 1000 samples the one at index 990 counts, so ten unanswered devices are enough to
        // make the result infinite.
        const double idle = quantile(one->idleDevice, 0.5), busy = quantile(one->device, 0.99);
        std::printf("99 of 100 new connections within %.1f ms, idle %.1f ms: %.1f times (goal: at "
                    "most 20); %td of %zu unanswered\n",
                    busy * 1000, idle * 1000, busy / idle,
                    std::ranges::count(one->device, INFINITY), one->device.size());
    }
}

} // namespace

int main(int argc, char** argv)
{
    // Child processes inherit the limit, so it is set before any server starts: 75,000 files for
    // each process.
    const rlimit files{3 * kReturning, 3 * kReturning}; // for the servers, too
    setrlimit(RLIMIT_NOFILE, &files);
    return measureInOwnFolders(argc, argv, [&] { run(argc > 1 ? atoi(argv[1]) : 25'000); });
}
