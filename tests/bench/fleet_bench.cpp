// Both server processes with a fleet, and with one ten times as large: what each phase of its day
// takes, and whether a single device is still answered meanwhile.
//
//     bench_fleet [CLIENTS]    the smaller fleet, 25,000 unless told; a multiple of 250
#include "bench/own_folders_main.h"
#include "bench/tls_yardsticks.h"
#include "runtime/db/query.h"
#include "runtime/settings.h"
#include "support/admin_server.h"
#include "support/client_server.h"
#include "support/filesets.h"
#include "support/message_text.h"
#include "support/published_content.h"
#include "support/smart_groups.h"
#include "transport/request.h"
#include "ztdevice/exchange.h"

#include <future>
#include <thread>

namespace {

using namespace std::chrono_literals;

constexpr int kFirstClient = 100'000;
constexpr int kFirstGroup = 10'000;
constexpr int kFirstSmartGroup = 5000;
constexpr int kClientsInAGroup = 250;
constexpr int kSmartGroups = 200;
constexpr int kFilesets = 500;
constexpr int kFilesetsOfAClient = 10;
constexpr int kBoosters = 4; // and as many IO threads
constexpr quint16 kPort = 20017;
constexpr int kPatienceMs = 600'000;

void require(bool condition, const char* otherwise)
{
    if (!condition)
        throw std::runtime_error(otherwise);
}

double quantile(std::vector<double> values, double share)
{
    std::ranges::sort(values);
    return values.at(size_t(share * double(values.size())));
}

// The ids of the filesets. A group's clients get ten in a row, and each is in one smart group.
std::vector<quint32> populate(TestDatabase& database, int clients)
{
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
    for (int i = 0; i < kSmartGroups; ++i)
        smartGroups += smartGroup(kFirstSmartGroup + i,
                                  allOf({rule("client_name", "begins", fillText("Lab%1-", i))}));
    database.run(smartGroups);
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
        "INSERT INTO public.generic_genericclient (id, zephtor_id) SELECT id, id FROM admin.user;"
        "INSERT INTO public.generic_genericdesktopclient (genericclient_ptr_id) "
        "SELECT id FROM admin.user",
        clients, kFirstClient, kFirstGroup, kClientsInAGroup, kSmartGroups));
    database.run(
        fillText("INSERT INTO admin.association (user_group_id, fileset_or_group_id) "
                 "SELECT %2 + g, ('%3'::bigint[])[1 + mod(g * %4 + i, %5)] "
                 "FROM generate_series(0, %1 - 1) g, generate_series(0, %4 - 1) i; ANALYZE",
                 clients / kClientsInAGroup, kFirstGroup, ZT::idArray(filesets), kFilesetsOfAClient,
                 kFilesets));
    return filesets;
}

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
        gpb_client::Login login;
        login.set_client_name(fillText("Lab%1-%2", client % kSmartGroups, client).toStdString());
        login.set_fingerprint("M" + std::to_string(kFirstClient + client));
        login.set_root_free_space(1 << 30);
        m_socket.write(requestBytes("Z2BL", 0, serializeToByteArray(login)));
        require(read<gpb_client::LoginResponse>().last_user_id() == quint64(kFirstClient + client),
                "a logon is refused");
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
        BoosterReply header(request.header);
        require(readBoosterReply(m_socket, header) > 0, "no manifest");
        const auto manifest = read<gpb_client::UserManifest>();
        require(manifest.filesets_size() == kFilesetsOfAClient, "a manifest is wrong");
        std::vector<quint32> revisions;
        for (const auto& fileset : manifest.filesets())
            revisions.push_back(fileset.revision_id());
        return revisions;
    }

    void report(int client, const std::vector<quint32>& revisions)
    {
        gpb_client::FilesetStatusList list;
        list.set_ucgid(quint64(kFirstClient + client));
        for (const quint32 revision : revisions) {
            gpb_client::FilesetStatus& status = *list.add_filesetstatus();
            status.set_fs_revision_id(revision);
            status.set_version(1);
            status.set_status(4);
        }
        m_socket.write(requestBytes("fsV2", 0, serializeToByteArray(list)));
        require(waitForAvailable(m_socket, sizeof(ServerReply), kPatienceMs), "no acknowledgement");
        m_socket.skip(sizeof(ServerReply));
    }

private:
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

void relay(int clients, const std::function<void(Booster&, int client)>& ask)
{
    std::vector<std::future<void>> boosters;
    for (int first = 0; first < kBoosters; ++first)
        boosters.push_back(std::async(std::launch::async, [=] {
            Booster booster;
            for (int client = first; client < clients; client += kBoosters)
                ask(booster, client);
        }));
    for (auto& booster : boosters)
        booster.get();
}

// Seconds until a device on a new connection is answered; for ever when it isn't.
double timeOfOneDevice(SSL_CTX* context)
{
    const auto start = Clock::now();
    return Client(context, kPort).ask(tickleOf(0), {}, 4) ? secondsSince(start) : INFINITY;
}

// Seconds for which the open transaction that holds a lock of the model has lasted.
double ageOfCycle()
{
    ZT::DatabaseQuery query(
        ZT::DatabaseMgr::getConnection(),
        "SELECT COALESCE(extract(epoch FROM clock_timestamp() - min(xact_start)), 0) "
        "FROM pg_stat_activity WHERE datname = current_database() "
        "AND pid IN (SELECT pid FROM pg_locks WHERE locktype = 'advisory')");
    query.exec();
    query.next();
    return query.value(0).toDouble();
}

// Adds a value every 20 ms, for as long as it lives.
std::jthread sample(const std::function<double()>& measure, std::vector<double>& values)
{
    return std::jthread([measure, &values](const std::stop_token& stop) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(20ms))
            values.push_back(measure());
    });
}

struct Figures {
    const std::shared_ptr<SSL_CTX> context{clientContext(certificatesPath()), SSL_CTX_free};
    std::vector<std::pair<const char*, double>> phases; // in seconds
    std::vector<double> idleDevice, device, cycleAges;
    qint64 clientServerKiB = 0, adminServerKiB = 0;

    void time(const char* phase, const std::function<void()>& work)
    {
        const auto start = Clock::now();
        work();
        phases.emplace_back(phase, secondsSince(start));
    }
    void watch(const char* phase, const std::function<void()>& work)
    {
        const std::jthread devices =
            sample([this] { return timeOfOneDevice(context.get()); }, device);
        const std::jthread cycles = sample(ageOfCycle, cycleAges);
        time(phase, work);
    }
};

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
    QDir(defaultServerBasePath()).removeRecursively();
    QDir(logFolderPath()).removeRecursively();
    createSettings(QSettings::SystemScope, "zephtor", "ztxserver")
        ->setValue("ioThreadCount", kBoosters);
    AdminServer admin;
    TestDatabase& database = admin.system.database;
    admin.system.runTestCa({"issue", "booster", "--san", "DNS:booster.nats.zephtor"});
    require(initServerPaths(defaultServerBasePath()), "no data folder");
    writeFork(serverPaths().logLevelFile, "10");
    const std::vector<quint32> filesets = populate(database, clients);
    publish();

    Figures figures;
    std::optional<ServerProcess> server;
    figures.time("start, with all smart groups", [&] {
        require(server.emplace("-s").waitForLog("now listening", kPatienceMs), "no start");
    });
    waitForCount(database, "admin.smart_group_membership", clients);
    while (figures.idleDevice.size() < 100) {
        figures.idleDevice.push_back(timeOfOneDevice(figures.context.get()));
        require(figures.idleDevice.back() < INFINITY, "a device isn't answered");
        std::this_thread::sleep_for(20ms);
    }

    figures.watch("logons", [&] { relay(clients, &Booster::logOn); });
    figures.watch("tickles", [&] { relay(clients, &Booster::tickle); });
    const int model = Booster().tickle(0);
    uploadFile(database, filesets.front(), "news", "another");
    figures.time("model update by the stand-in", publish);
    figures.watch("until devices are told of it", [&] {
        require(waitFor([&] { return Booster().tickle(0) > model; }, kPatienceMs), "no new model");
    });
    std::vector<std::vector<quint32>> revisions(clients);
    figures.watch("manifests", [&] {
        relay(clients, [&](Booster& booster, int n) { revisions[n] = booster.fetchManifest(n); });
    });
    figures.watch("statuses, until all are written", [&] {
        relay(clients, [&](Booster& booster, int n) { booster.report(n, revisions[n]); });
        // Or half a minute's wait for the next cycle would be all that is measured.
        BusPeer(certificatesPath()).publish(nats_subjects::kServerUpdateModelFinished, "{}");
        waitForCount(database, "admin.user_status", clients * kFilesetsOfAClient);
    });

    const auto console = admin.logOn(admin.openSessionWithAllKeys("anna"));
    const auto read = [&](gpb_server::AdminRequestType code) {
        const ConsoleAnswer answer = console->ask(code).value();
        require(answer.result() == 0 && answer.data.size() > clients, "a console's list is short");
    };
    figures.watch("a console's tree", [&] { read(gpb_server::ZTS_GET_ALL_USERS_AND_GROUPS); });
    figures.watch("a console's statuses",
                  [&] { read(gpb_server::ZTS_SERVER_GET_ALL_CLIENT_STATS); });
    figures.clientServerKiB = server->peakMemoryKiB();
    figures.adminServerKiB = admin.process.peakMemoryKiB();
    return figures;
}

void run(int clients)
{
    const Figures small = measure(clients), large = measure(10 * clients);
    std::printf("%-34s %8d %8d  clients\n", "", clients, 10 * clients);
    for (size_t i = 0; i < small.phases.size(); ++i) {
        const double few = small.phases[i].second, many = large.phases[i].second;
        std::printf("%-34s %8.2f %8.2f  s: %.1f times (goal: at most 12)\n", small.phases[i].first,
                    few, many, many / few);
    }
    std::printf("%-34s %8.2f %8.2f  s\n", "longest cycle", std::ranges::max(small.cycleAges),
                std::ranges::max(large.cycleAges));
    std::printf("%-34s %8lld %8lld  MiB: %.1f KiB a further client (goal: at most 8)\n",
                "client server's peak memory", small.clientServerKiB / 1024,
                large.clientServerKiB / 1024,
                double(large.clientServerKiB - small.clientServerKiB) / (9 * clients));
    std::printf("%-34s %8lld %8lld  MiB\n", "admin server's peak memory",
                small.adminServerKiB / 1024, large.adminServerKiB / 1024);
    for (const Figures* one : {&small, &large}) {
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
    return measureInOwnFolders(argc, argv, [&] { run(argc > 1 ? atoi(argv[1]) : 25'000); });
}
