// Devices' requests on both roads, from their bytes to the bytes of the answer.

#include "clientserver/cache/preferences.h"
#include "clientserver/cache/server_db_cache.h"
#include "clientserver/dispatch.h"
#include "clientserver/file_server/file_server.h"
#include "filesets/formats/mini_xml.h"
#include "messaging/messaging_controller.h"
#include "proto/messages.h"
#include "rest/inventory_client.h"
#include "runtime/db/transaction.h"
#include "runtime/process/process_end.h"
#include "support/companion.h"
#include "support/database.h"
#include "support/tls_server.h"

#include <gtest/gtest.h>

#include "transport/trust/serial_number.h"
#include "zephtor/zt_gpb/ZTBoosterMessages.pb.h"

namespace {

// BoosterSessionsStayOpenAndSpeakForClients reads exactly this many bytes per reply, then finds
// the payload's length in the big-endian word at byte 12.
constexpr int kReplyHeader = BoosterReply::kSizeVersion1;

gpb_client::Login login(const QByteArray& name, const QByteArray& machineId)
{
    gpb_client::Login login;
    login.set_client_name(name.toStdString());
    login.set_fingerprint(machineId.toStdString());
    login.set_root_free_space(1 << 20);
    login.set_client_version("14.0.0");
    return login;
}

QByteArray logonRequest(const QByteArray& name, const QByteArray& machineId)
{
    return requestBytes("Z2BL", 0, serializeToByteArray(login(name, machineId)));
}

// A request of `client` with the words at bytes 16 to 28; the payload's length takes its own.
QByteArray requestOf(quint32 client, const char (&code)[5], const QByteArray& payload = {},
                     const std::array<quint32, 4>& words = {})
{
    // Words that are zero are skipped, so what requestBytes wrote at those places stays. {0, 0, 0,
    // 1}, for instance, changes nothing but the word at byte 28. The client's id goes to byte 8,
    // big-endian like the rest.
    QByteArray bytes = requestBytes(code, 0, payload);
    qToBigEndian(client, bytes.data() + 8);
    for (size_t i = 0; i < words.size(); ++i) {
        if (words[i] != 0)
            qToBigEndian(words[i], bytes.data() + 16 + 4 * i);
    }
    return bytes;
}

QByteArray tickleRequest(ucgid_t client, bool isImaging = false)
{
    // Unlike in requestOf, the client's id travels inside the message and not in the header, so a
    // tickle that can't be parsed names no client.
    gpb_client::Tickle tickle;
    tickle.set_user_id(client);
    tickle.set_model_version(3);
    tickle.set_imaging_client(isImaging);
    return requestBytes("ZTtk", 0, serializeToByteArray(tickle));
}

quint32 wordOf(const QByteArray& record, int number)
{
    // A record shorter than its 56-byte header gives ~0u, which matches none of the expected ids
    // or standings. A missing answer thus fails the comparison instead of being read past its end.
    // Word 4 lies at byte 16, word 6 at byte 24 and word 8 at byte 32.
    return record.size() < 56 ? ~0u : qFromBigEndian<quint32>(record.constData() + 4 * number);
}

// The message of a framed answer.
template <typename Message>
Message unframed(QByteArray answer)
{
    // The buffer needs an array of its own to point to, hence the parameter by value. The atEnd
    // check also catches a second answer behind the first. A failed check doesn't stop the test:
    // the caller then compares whatever the message holds.
    QBuffer buffer(&answer);
    buffer.open(QIODevice::ReadOnly);
    Message message;
    EXPECT_EQ(readFramedProtobufMessage(buffer, message, kDontWait), FrameResult::Complete);
    EXPECT_TRUE(buffer.atEnd());
    return message;
}

// Three clients in a fresh database, known to the handlers through the process-wide ServerDBCache.
// Whatever a test changes in the database has to be followed by sync() before a request can see
// it, and what a request changes in the cache needs sync() before the database shows it.
class Requests : public testing::Test {
protected:
    Requests()
    {
        // Preferences outlive a test, and StatusRecordsTellClientsHowTheyStand leaves some set, so
        // each test starts by putting them back to their defaults.
        setPrefs({});
        const auto addClient = [&](int id, const char* name, const char* machineId, int state,
                                   int status, const char* certificate) {
            // One number serves as id, ucg_id and zephtor_id, so tests can use it for each of
            // them. The certificate's serial number is what ties a TLS peer to its client: a peer
            // with the "console" certificate is client 102. All the values go in with one arg()
            // call, so a percent sign in a value isn't taken for a placeholder.
            database.run(
                QString("INSERT INTO admin.user (id, ucg_id, name, unique_machine_id, platform, "
                        "state, status, new_user_flag) VALUES (%1, %1, '%2', '%3', 'L', %4, %5, 0);"
                        "INSERT INTO public.generic_genericclient (id, zephtor_id) VALUES (%1, %1);"
                        "INSERT INTO public.ztauth_clientcertificate (client_id, serial_number, "
                        "pem_data) VALUES (%1, %6, '')")
                    .arg(QString::number(id), name, machineId, QString::number(state),
                         QString::number(status),
                         decimalSerialNumber(TlsServer::ca().certificate(certificate))));
        };
        // A state of 1 means archived and a status of 1 means locked, so Lab-1 is in good
        // standing, Lab-2 is locked and Gone is archived.
        addClient(101, "Lab-1", "M1", 0, 0, "device");
        addClient(102, "Lab-2", "M2", 0, 1, "console");
        addClient(103, "Gone", "M3", 1, 0, "nats_server");
        InventoryClient::instance().setSharedSecret("token");
        sync();
    }
    // The body runs before the members are destroyed, so the last sync still has its database.
    ~Requests() override { sync(); }

    void sync()
    {
        // The cycle may be told of its success only after the commit. If the commit throws,
        // committed() is never reached and the cache doesn't take unsaved changes for saved.
        ZT::DatabaseTransaction transaction("test", database.connection());
        auto cycle = ServerDBCache::instance().syncData();
        transaction.commit();
        cycle.committed();
    }

    // What a message on the bus is answered; empty without an answer.
    static QByteArray ask(const QByteArray& request, const msg::Sender& origin = {101, 5, "M1"})
    {
        // The default origin is Lab-1 itself. A WrongSender passes through to the caller, while a
        // request the handler declines gives an empty array. replyHasLeft() isn't called here, so
        // whatever waits for the answer's departure doesn't happen.
        const msg::Message message{"", request, nullptr, origin};
        NatsChannel channel(message);
        BoosterRequest header;
        EXPECT_TRUE(channel.readRequest(header));
        return ZTServerHandleRequest(header, channel) ? channel.reply() : QByteArray();
    }

    TestDatabase database;
};

class TlsRequests : public Requests {
protected:
    // Being the derived class's member, the server is destroyed before the fixture's last sync and
    // before the database.
    TlsServer server{[](ZT::SslSocket*& socket) { serverHandleRequest(socket); }};
};

} // namespace

TEST_F(Requests, LogonsTellDevicesWhoTheyAre)
{
    // `origin` is the id the bus vouches for and `id` the one the answer should name. A name is
    // matched without regard to case, but it counts only together with its machine id: "Lab-1" on
    // M9 is as unknown as "Nobody", with id 0 and state 3.
    const struct {
        const char* name;
        const char* machineId;
        ucgid_t origin;
        ucgid_t id;
        bool isAllowed;
        int state;
        const char* secret;
    } cases[] = {
        {"lab-1", "M1", 101, 101, true, 0, "token"},
        {"Lab-2", "M2", 102, 102, false, 0, "token"}, // locked
        {"Gone", "M3", 103, 0, true, 1, ""},          // archived
        {"Lab-1", "M9", 109, 0, true, 3, ""},         // another device of that name
        {"Nobody", "M9", 109, 0, true, 3, ""},
    };
    for (const auto& c : cases) {
        const auto answer = unframed<gpb_client::LoginResponse>(
            ask(logonRequest(c.name, c.machineId), {c.origin, 1, c.machineId}));
        EXPECT_EQ(answer.last_user_id(), c.id) << c.name;
        EXPECT_EQ(answer.user_allowed(), c.isAllowed) << c.name;
        EXPECT_EQ(answer.state(), c.state) << c.name;
        EXPECT_EQ(answer.user_archived(), c.state == 1) << c.name;
        // A locked client still gets the secret, an archived or unknown one doesn't. The port is
        // told to each of them.
        EXPECT_EQ(answer.inventory_settings().shared_secret(), c.secret) << c.name;
        EXPECT_EQ(answer.inventory_settings().server_ssl_port(), 20445) << c.name;
    }
    // The answer carries the name as it is recorded, not as the device spelled it.
    EXPECT_EQ(
        unframed<gpb_client::LoginResponse>(ask(logonRequest("lab-1", "M1"))).current_client_name(),
        "Lab-1");
    // Name and machine id fit the record of 101, but the sender is proven to be 102. What a logon
    // says about itself can't outweigh that.
    EXPECT_THROW(ask(logonRequest("Lab-1", "M1"), {102, 6, "M2"}), WrongSender);
    EXPECT_THROW(ask(logonRequest("Lab-1", "M1"), {}), WrongSender) << "nothing is proven";
    EXPECT_THROW(ask(logonRequest("Gone", "M3"), {102, 6, "M2"}), WrongSender)
        << "nor is anybody told who is archived";

    // An imaging logon needs neither a record nor a proven sender: "x" on "y" fits no client and
    // the origin is empty, yet it gets the shared id and the secret.
    const auto imaging = unframed<gpb_client::LoginResponse>(
        ask(requestBytes("ZTIL", 0, serializeToByteArray(login("x", "y"))), {}));
    EXPECT_EQ(imaging.last_user_id(), kImagingClientId);
    EXPECT_EQ(imaging.inventory_settings().shared_secret(), "token");
}

TEST_F(Requests, TicklesTellClientsHowTheyStand)
{
    // The sender is given the same id as the tickle, so that the check of senders passes and the
    // answers differ by standing alone.
    const auto tickle = [&](ucgid_t id, bool isImaging = false) {
        return unframed<gpb_client::TickleResponse>(
            ask(tickleRequest(id, isImaging), {id, 1, "M"}));
    };
    const auto usual = tickle(101);
    EXPECT_EQ(usual.current_client_name(), "Lab-1");
    EXPECT_EQ(usual.inventory_settings().shared_secret(), "token");
    EXPECT_TRUE(usual.has_mdm_settings() && usual.feature_flags().new_client_monitor_enabled());
    EXPECT_FALSE(usual.user_locked() || usual.user_archived());
    // The field is absent here, not false. For the imaging client below, its value is checked
    // instead.
    EXPECT_FALSE(usual.has_allow_user_data_collection());
    EXPECT_TRUE(tickle(102).user_locked());

    const auto archived = tickle(103);
    EXPECT_TRUE(archived.user_archived());
    // Comparing the whole text also fails on a field too many, so this proves that an archived
    // client isn't sent the secret.
    EXPECT_EQ(archived.inventory_settings().ShortDebugString(),
              "host: \"localhost\" server_ssl_port: 20445");

    // The id and the flag belong together: a tickle with this id but without the flag gets no
    // answer in WhatIsIncompleteOrUnknownGetsNoAnswer.
    const auto imaging = tickle(kImagingClientId, true);
    EXPECT_EQ(imaging.state(), 3);
    EXPECT_FALSE(imaging.allow_user_data_collection() || imaging.has_mdm_settings());
    EXPECT_EQ(imaging.inventory_settings().shared_secret(), "token");
}

TEST_F(Requests, ClearAPriorNameOnlyOnceTheNewOneHasLeft)
{
    // The sync comes first because the handlers change the cache, and the row follows only with
    // the next cycle.
    const auto priorName = [&] {
        sync();
        return database.read("SELECT prior_name FROM admin.user WHERE id = 101");
    };
    // A device may log on under its old name or tickle by id. Both answers tell it the new name,
    // so both must clear the old one.
    for (const QByteArray& request : {logonRequest("Old-1", "M1"), tickleRequest(101)}) {
        database.run("UPDATE admin.user SET prior_name = 'Old-1' WHERE id = 101");
        sync();
        // ask() would hide the channel, which is needed here to tell an answer that is made from
        // one that has left.
        const msg::Message message{"", request, nullptr, {101, 5, "M1"}};
        NatsChannel channel(message);
        BoosterRequest header;
        ASSERT_TRUE(channel.readRequest(header) && ZTServerHandleRequest(header, channel));
        // If the answer were lost now, the device would still know itself as Old-1, so the prior
        // name has to survive until replyHasLeft().
        EXPECT_EQ(priorName(), "Old-1");
        channel.replyHasLeft();
        EXPECT_EQ(priorName(), "");
    }
}

TEST_F(Requests, StatusRecordsTellClientsHowTheyStand)
{
    const QByteArray status = "\x08\x05\x10\x04"; // revision 5 is active
    // Standing 0 is good, 1 locked or unknown, 2 archived. The old record has no word for
    // archived: 103 gets a 0 there and a 2 from "ssV2". The unknown 109 is given id 0 and standing
    // 1, or 0 once new clients are added automatically.
    const struct {
        quint32 id;
        bool autoAdd;
        quint32 oldId, oldStanding, standing;
        bool getsSecret;
    } cases[] = {
        {101, false, 101, 0, 0, true},  {102, false, 102, 1, 1, true}, // locked
        {103, false, 103, 0, 2, false},                                // archived
        {109, false, 0, 1, 1, false},   {109, true, 0, 0, 0, false},
    };
    for (const auto& c : cases) {
        gpb_server::Preferences preferences;
        if (c.autoAdd)
            preferences.set_committed_auto_add_new_desktop_clients(12);
        setPrefs(preferences);
        // "M" is no client's machine id, so the proven id alone decides.
        const msg::Sender sender{c.id, 1, "M"};
        const QByteArray old = ask(requestOf(c.id, "ZTss"), sender);
        EXPECT_EQ(old.left(8), "ZeToZTss");
        EXPECT_EQ(wordOf(old, 4), c.oldId) << c.id;
        EXPECT_EQ(wordOf(old, 6), c.oldStanding) << c.id;
        // Word 8 is the length of what follows the 56 bytes of header, so together they must make
        // up the whole answer.
        EXPECT_EQ(56 + wordOf(old, 8), old.size()) << c.id;
        EXPECT_EQ(old.contains("token"), c.getsSecret) << c.id;
        EXPECT_EQ(wordOf(ask(requestOf(c.id, "ssV2", status), sender), 6), c.standing) << c.id;
        // A full status is acknowledged with 0 whatever the standing, even for archived and
        // unknown clients.
        EXPECT_EQ(wordOf(ask(requestOf(c.id, "fsV2"), sender), 6), 0u) << c.id;
    }
    EXPECT_EQ(wordOf(ask(requestOf(101, "ssV2", "\xff\xff")), 6), 0u)
        << "damaged, yet acknowledged";
    // The fourth word lands at byte 28. With a high half of 1 the id is no longer 101, although
    // its low half is, so a check of the low half alone would let it pass.
    EXPECT_THROW(ask(requestOf(101, "ssV2", status, {0, 0, 0, 1})), WrongSender)
        << "the id has a high half";
}

TEST_F(Requests, NameOnlyClientsThatTheirSenderSpeaksFor)
{
    // A proven id speaks for itself and 100, and a known machine id adds that client. Without a
    // proven id, 0 and the unrecorded 999 pass too, but 101 doesn't, as its machine is another.
    // Speaking for others makes none of them one's own, and a revoked sender speaks for nobody,
    // its own id included.
    const struct {
        RequestSender sender;
        QList<ucgid_t> speaksFor;
        QList<ucgid_t> owns;
    } cases[] = {
        {{.provenId = 101}, {100, 101}, {101}},
        {{.provenId = 101, .machineId = "M2"}, {100, 101, 102}, {101, 102}},
        {{.machineId = "M2"}, {0, 100, 102, 999}, {102}},
        {{.machineId = "M9"}, {0, 100, 999}, {}},
        {{.speaksForOthers = true}, {0, 100, 101, 102, 999}, {}},
        {{.provenId = 101, .isRevoked = true}, {}, {}},
    };
    for (const auto& c : cases) {
        QList<ucgid_t> speaksFor, owns;
        // Both lists are filled in the order of these ids, so the expected lists have to keep that
        // order.
        for (const ucgid_t id : {0, 100, 101, 102, 999}) {
            if (isOwnClient(c.sender, id))
                owns.append(id);
            try {
                checkRequestUcgIdMatchesSignature(c.sender, id);
                speaksFor.append(id);
            } catch (const WrongSender&) {
            }
        }
        EXPECT_EQ(speaksFor, c.speaksFor) << &c - cases;
        EXPECT_EQ(owns, c.owns) << &c - cases;
    }
}

TEST_F(Requests, FromTheBusWaitOnlyUpToTheirCaps)
{
    // Keeps the requests' threads, as a slow database would.
    struct Bus : msg::nats::MessagingController {
        using MessagingController::MessagingController;
        // Keeping the subscription lets the test emit messages as if they came from the bus.
        void subscribeTo(msg::Subscription* made) override { subscription = made; }
        // Read right after the messages are emitted, so a refusal has to happen within the emit. A
        // plain int will do, while the counters that reply() changes on other threads are atomic.
        void replyUnavailable(const msg::Message&) override { ++refused; }
        void reply(const msg::Message&, const QByteArray&, const msg::Headers&) override
        {
            // `begun` rises before the wait and `answered` after it, so the difference is the
            // number of requests held up here.
            ++begun;
            isSlow.wait(true);
            ++answered;
        }
        // How many of them aren't refused.
        int send(int count, qsizetype size)
        {
            // Padding brings a small valid request to the size wanted, so size can be tested apart
            // from content.
            const msg::Message message{"", requestBytes("ZKCL").leftJustified(size), nullptr, {}};
            refused = 0;
            for (int i = 0; i < count; ++i)
                emit subscription->messageReceived(message);
            return count - refused;
        }
        msg::Subscription* subscription = nullptr;
        int refused = 0;
        std::atomic<int> begun{0}, answered{0};
        std::atomic<bool> isSlow{true};
    } bus(nullptr);
    auto service = serveClientRequests(bus);
    // Of 300 requests of 1 MiB each, 64 are taken and 236 refused while none can finish.
    EXPECT_EQ(bus.send(300, 1 << 20), 64);
    // The 64 large ones count towards the 8192 as well, which leaves room for 8128 small ones. The
    // other 1872 are refused.
    EXPECT_EQ(bus.send(10'000, 100), 8192 - 64) << "large ones don't shut out small ones";
    // The value has to change before the threads are woken: one that woke to find it still true
    // would go back to waiting.
    bus.isSlow = false;
    bus.isSlow.notify_all();
    EXPECT_TRUE(waitFor([&] { return bus.answered == 8192; }));
    // Large requests are taken again, so finished ones give back their share of the caps.
    EXPECT_EQ(bus.send(32, 1 << 20), 32);
    EXPECT_TRUE(waitFor([&] { return bus.answered == 8192 + 32; }));

    // The end of the process doesn't wait for one that hangs.
    bus.isSlow = true;
    bus.send(1, 100);
    // The service may be ended only once the request is inside reply(). Otherwise it might not
    // have begun, and nothing would hang.
    ASSERT_TRUE(waitFor([&] { return bus.begun == 8192 + 33; }));
    service.reset();
    EXPECT_TRUE(isThreadLeftBehind());
    EXPECT_EQ(bus.answered, 8192 + 32);
    // The thread left behind still uses `bus`, which lives on this stack. It has to be released
    // and counted before the function returns.
    bus.isSlow = false;
    bus.isSlow.notify_all();
    EXPECT_TRUE(waitFor([&] { return bus.answered == 8192 + 33; }));
}

TEST_F(Requests, KioskRequestsAnswerFromTheCache)
{
    EXPECT_EQ(
        unframed<gpb_kiosk::KioskCategoryResponse>(ask(requestBytes("ZKCL"))).categories_size(), 8);
    // One client with one row for a revision of fileset 7 makes the download count of 1 that is
    // expected below.
    database.run("INSERT INTO admin.fileset (id, name) VALUES (7, 'Office');"
                 "INSERT INTO admin.fileset_revision (id, fileset_id) VALUES (8, 7);"
                 "INSERT INTO admin.user_status (user_id, fileset_revision_id, install_type, "
                 "last_status) VALUES (101, 8, 1, 4)");
    // The answers come from the cache, so without this the new fileset wouldn't be in them.
    sync();
    const auto counts = unframed<gpb_client::KioskFilesetInfoList>(ask(requestBytes("ZSil")));
    ASSERT_EQ(counts.info_size(), 1);
    EXPECT_EQ(counts.info(0).download_count(), 1u);
    // The message itself is dropped: the checks within unframed are the test.
    unframed<gpb_client::AutoSoftwareUpdateFilesetResponse>(
        ask(requestBytes("Zsul", 0, "updates")));
}

TEST_F(Requests, WhatIsIncompleteOrUnknownGetsNoAnswer)
{
    gpb_client::Login nameless = login("", "M1");
    const QByteArray logon = logonRequest("Lab-1", "M1");
    // Each header can still be read, or ask() would complain. It's the payload that is short,
    // damaged or unwanted. The huge status is 3 * 2^20 pairs of bytes, 6 MiB, and its pair is
    // given a length because a plain literal would end at the zero byte. A cut "ssV2" gets no
    // answer, while a complete but damaged one is acknowledged.
    const struct {
        const char* what;
        QByteArray request;
    } cases[] = {
        {"cut logon", logon.chopped(1)},
        {"damaged logon", requestBytes("Z2BL", 0, "\xff\xff")},
        {"nameless logon", requestBytes("Z2BL", 0, serializeToByteArray(nameless))},
        {"cut imaging logon", "ZeToZTIL" + logon.mid(8).chopped(5)},
        {"cut list of updates", requestBytes("Zsul", 0, "updates").chopped(1)},
        {"download", requestBytes("dlFI", 'D')},
        {"cut tickle", tickleRequest(101).chopped(1)},
        {"damaged tickle", requestBytes("ZTtk", 0, "\xff\xff")},
        {"tickle of no client", tickleRequest(kImagingClientId)},
        {"cut status", requestOf(101, "ssV2", "\x08\x05").chopped(1)},
        {"cut full status", requestOf(101, "fsV2", "\x10\x65").chopped(1)},
        {"huge full status", requestOf(101, "fsV2", QByteArray("\x0a\0", 2).repeated(3 << 20))},
        {"damaged full status", requestOf(101, "fsV2", "\xff\xff")},
        {"unknown code", requestBytes("none")},
        {"booster preferences", requestBytes("ZTGP")},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ask(c.request), "") << c.what;
}

TEST_F(Requests, NewClientsGetARecordInTheInventory)
{
    // The companion's certificate comes from the test's own authority, which the inventory client
    // accepts only if the default configuration names it.
    QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
    tls.setCaCertificates({TlsServer::ca().certificate("ca_for_clients")});
    QSslConfiguration::setDefaultConfiguration(tls);
    Companion companion(TlsServer::ca().folder());
    database.run("UPDATE admin.user SET needs_inventory_client = 1 WHERE id = 101");
    sync();
    const auto logOn = [&] {
        InventoryClient::instance().configure("localhost", companion.port(), "token", false);
        ask(logonRequest("Lab-1", "M1"));
    };
    const char* const kCreate = "POST inv/api/v1/client/update_or_create/";
    // The first attempt fails on purpose: the client's flag must outlast it, so that a later logon
    // tries again.
    companion.change(kCreate, {{"status", 500}});
    logOn();
    ASSERT_TRUE(waitFor([&] { return companion.requests(kCreate).size() == 1; }));
    companion.change(kCreate, {});
    // Success is noted in the cache first, so the flag in the row is worth reading only after a
    // sync.
    const auto isWanted = [&] {
        sync();
        return database.read("SELECT needs_inventory_client FROM admin.user WHERE id = 101") == "1";
    };
    EXPECT_TRUE(isWanted());

    // The request is made in the background, so logons are repeated until the flag is gone. That
    // may take several requests, which is why the last one is looked at below.
    EXPECT_TRUE(waitFor([&] {
        logOn();
        return !isWanted();
    }));
    const QJsonObject request = companion.requests(kCreate).last();
    EXPECT_TRUE(request["path"].toString().endsWith("?model_name=Client&ios_type="));
    EXPECT_EQ(request["body"].toString(),
              R"([{"device_id":"M1","enrollment_state":2,"zephtor_id":101}])");

    // A whole fleet at once.
    database.run("INSERT INTO admin.user (id, ucg_id, name, unique_machine_id, platform, state, "
                 "new_user_flag, needs_inventory_client) "
                 "SELECT i, i, 'Fleet-' || i, 'F' || i, 'L', 0, 0, 1 "
                 "FROM generate_series(1001, 1250) i");
    // The 250 clients, 1001 to 1250, have to be in the cache before they log on, or they would be
    // strangers.
    sync();
    const auto before = companion.requests(kCreate).size();
    InventoryClient::instance().configure("localhost", companion.port(), "token", false);
    for (int id = 1001; id <= 1250; ++id) {
        const QByteArray number = QByteArray::number(id);
        ask(logonRequest("Fleet-" + number, "F" + number), {ucgid_t(id), 5, "F" + number});
    }
    // Logons in quick succession must not displace one another's requests: the count has to grow
    // by one for each client.
    EXPECT_TRUE(waitFor([&] { return companion.requests(kCreate).size() == before + 250; }));
}

TEST_F(TlsRequests, AreAnsweredOnceForEachConnection)
{
    TlsPeer device(server);
    // Both requests arrive together, but the connection ends after the first. unframed would
    // notice a second answer behind the logon's.
    device.send(logonRequest("Lab-1", "M1") + requestBytes("ZKCL"));
    ASSERT_TRUE(device.isCutOff());
    EXPECT_EQ(unframed<gpb_client::LoginResponse>(device.socket().readAll()).last_user_id(), 101u);
    sync();
    EXPECT_EQ(database.read("SELECT ip_address FROM admin.user WHERE id = 101"), "2130706433");
}

TEST_F(TlsRequests, BoosterSessionsStayOpenAndSpeakForClients)
{
    // The name in the certificate makes this peer a booster. No client's record is needed for it.
    TlsServer::ca().run({"issue", "booster", "--san", "DNS:booster.nats.zephtor"});
    TlsPeer booster(server, "booster");
    for (const char* code : {"ZBSI", "ZBHB"}) {
        booster.send(code == std::string("ZBSI") ? requestBytes("ZBSI") : requestBytes("ZBHB"));
        const QByteArray reply = booster.read(kReplyHeader);
        EXPECT_EQ(reply.left(8), QByteArray("ZeTo") + code);
        EXPECT_EQ(reply.size(), kReplyHeader);
    }
    booster.send(requestBytes("ZTBg"));
    // The length of the document isn't known beforehand, so the header is read first and then
    // exactly as many bytes as it says. Reading more would wait for bytes that don't come while
    // the session stays open.
    const QByteArray header = booster.read(kReplyHeader);
    const QByteArray document = booster.read(qFromBigEndian<quint32>(header.constData() + 12));
    // `free` starts at 0, so the last check passes only if a value was really stored.
    quint64 served = 1, free = 0;
    EXPECT_EQ(MiniXML::getUInt64(document, "numFilesServed", served), MiniXML::Found);
    EXPECT_EQ(served, takenDownloadCount());
    EXPECT_EQ(MiniXML::getUInt64(document, "numFreeBytesOnMyRoot", free), MiniXML::Found);
    EXPECT_GT(free, 0u);

    booster.send(requestBytes("ZTbp"));
    // This answer is framed: four bytes of length, then the message. They are put together again
    // because unframed expects both.
    const QByteArray size = booster.read(4);
    EXPECT_EQ(unframed<gpb_booster::BoosterSharedPrefs>(
                  size + booster.read(qFromBigEndian<quint32>(size.constData())))
                  .inventory_settings()
                  .shared_secret(),
              "token");

    booster.send(logonRequest("Lab-1", "M1"));
    EXPECT_EQ(booster.read(4).size(), 4) << "for a client that isn't the booster itself";
    (void)booster.socket().readAll();

    // Seven bytes that aren't a logon end the session, although the requests before them left it
    // open.
    booster.send(requestBytes("Z2BL", 0, "damaged"));
    EXPECT_TRUE(booster.isCutOff());
}

TEST_F(TlsRequests, RefuseWhatIsNoneOfTheirBusiness)
{
    // The certificate is issued by the same authority, but no client has its serial number, so it
    // proves no id.
    TlsServer::ca().run({"issue", "stranger", "--san", "DNS:client.nats.zephtor"});
    const struct {
        const char* what;
        // "console" belongs to Lab-2, so it can't log on as Lab-1. In the request without magic,
        // the first four bytes alone are replaced and the rest stays valid.
        QByteArray request;
        const char* certificate;
        bool isAnswered;
    } cases[] = {
        {"another client's name", logonRequest("Lab-1", "M1"), "console", false},
        {"a certificate without a client", logonRequest("Lab-1", "M1"), "stranger", false},
        {"no magic", "XXXX" + requestBytes("ZKCL").mid(4), "device", false},
        {"unknown part of a file", requestBytes("dlFi", 'X'), "device", false},
        {"booster preferences", requestBytes("ZTGP"), "device", false},
    };
    for (const auto& c : cases) {
        // The server ends each of these connections, so every case needs a new one.
        TlsPeer device(server, c.certificate);
        device.send(c.request);
        EXPECT_TRUE(device.isCutOff()) << c.what;
        // Being cut off isn't enough: whatever was sent before that would still be readable here.
        EXPECT_EQ(!device.socket().readAll().isEmpty(), c.isAnswered) << c.what;
    }
}
