/*
 * Tests how a directory is extracted into admin.ldap_extract_tmp, with a real LDAP server and a
 * real database. A test serves some entries, calls extract(), changes the directory or the record
 * of the server, and extracts again; the rows show what was added, kept or marked as gone. The
 * second extraction is often the point, since rows have to keep their identity over time. Other
 * tests let the server, the connection or the database fail, and then the earlier rows must still
 * be there.
 */
#include "directory/distinguished_name.h"
#include "directory/extract_table.h"
#include "directory/extraction.h"
#include "runtime/clock.h"
#include "runtime/process/process_guard.h"
#include "runtime/text.h"
#include "support/captured_log.h"
#include "support/directory_server.h"
#include "support/test_ca.h"
#include "support/wait_for.h"

#include <QTcpServer>
#include <QTcpSocket>

#include <gmock/gmock.h>

#include <future>
#include <thread>

using Status = LDAPExtractionStatus;
using namespace std::chrono_literals;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::UnorderedElementsAre;

namespace {

constexpr int kActiveDirectory = 0, kOpenDirectory = 1, kEDirectory = 2, kSamba = 3;

// The schema of inetOrgPerson requires an sn, so each person gets one.
QString person(const QString& name, const QStringList& lines = {})
{
    return ldif(name, "inetOrgPerson", QStringList{"sn: x"} + lines);
}

class ExtractionTest : public testing::Test {
protected:
    // Writing to a connection that the other side has closed raises SIGPIPE, which would end the
    // whole test program.
    ExtractionTest() { ignoreSigPipe(); }
    // The override outlives a test unless it is taken back, and the next test would run with a
    // false time.
    ~ExtractionTest() override { setCurrentTimeOverride(0); }

    void serve(const QString& entries, int serverType = kEDirectory)
    {
        // Made once and shared by the tests of this process.
        static const TestCa ca;
        slapd = std::make_unique<DirectoryServer>(ca.folder(), entries);
        server = slapd->record(serverType);
        // rows() asks for server 1, so the record has to have this id.
        server.id = 1;
    }
    Status extract(LDAPTimeouts timeouts = {})
    {
        return extractFromServer(database.connection(), server, timeouts);
    }
    QStringList rows() { return extractedRows(database, 1, "ldap_extract_tmp"); }

    TestDatabase database;
    std::unique_ptr<DirectoryServer> slapd;
    DB_LDAPServer server;
};

// Stands between a client and a directory server whose answers end after so many bytes.
class FallingSilent : public QTcpServer {
public:
    // The limit applies to the answers alone; requests pass in full. When it is used up the
    // sockets stay open, so the client sees a peer that says nothing rather than a closed
    // connection.
    FallingSilent(quint16 target, qint64 bytes) : bytesLeft(bytes)
    {
        listen(QHostAddress::LocalHost);
        connect(this, &QTcpServer::newConnection, [=, this] {
            QTcpSocket* const client = nextPendingConnection();
            // The client's socket owns the one to the server, so both go together.
            auto* const server = new QTcpSocket(client);
            server->connectToHost(QHostAddress::LocalHost, target);
            connect(client, &QTcpSocket::readyRead, server,
                    [=] { server->write(client->readAll()); });
            connect(server, &QTcpSocket::readyRead, client,
                    [=, this] { bytesLeft -= client->write(server->readAll().left(bytesLeft)); });
        });
    }
    // What may still be passed on, for all connections together. It can't fall below 0, as no
    // answer is written beyond it.
    qint64 bytesLeft;
};

} // namespace

TEST(DistinguishedName, KnowsOneNameInAllItsSpellings)
{
    // Escapes, upper and lower case, blanks after a comma and the order of the parts around a plus
    // sign make no difference. An escaped comma, a character after a zero byte and ß against ss
    // do.
    const struct {
        const char *a, *b;
        bool isSame;
    } cases[] = {
        {"cn=Doe\\2C Jo,dc=a", "CN=doe\\, jo, DC=A", true},
        {"cn=a\\3Db,dc=a", "cn=a\\=b,dc=a", true},
        {"cn=\\C3\\84,dc=a", "cn=ä,dc=a", true},
        {"cn=a+uid=b,dc=a", "uid=b+cn=a,dc=a", true},
        {"cn=a+uid=b,dc=a", "cn=a+uid=c,dc=a", false},
        {"cn=a\\,ou=b,dc=a", "cn=a,ou=b,dc=a", false},
        {"cn=a\\00b,dc=a", "cn=a\\00c,dc=a", false},
        {"cn=\\#a\\09\\\\\\ ,dc=a", "cn=\\#a\\09\\5C , dc=a", true},
        {"cn=Strauß,dc=a", "cn=Strauss,dc=a", false},
    };
    for (const auto& [a, b, isSame] : cases) {
        ASSERT_TRUE(DistinguishedName(a).isValid() && DistinguishedName(b).isValid()) << a;
        // The database holds a name as its levels joined by commas, so that text has to lead back
        // to the same key.
        const QString stored = DistinguishedName(a).levels().join(',');
        EXPECT_EQ(DistinguishedName(stored).key(), DistinguishedName(a).key()) << a;
        EXPECT_EQ(DistinguishedName(a).key() == DistinguishedName(b).key(), isSame) << a;
    }
    EXPECT_FALSE(DistinguishedName("alice").isValid());

    const DistinguishedName base("dc=a");
    EXPECT_TRUE(DistinguishedName("cn=x,DC=A").endsWith(base));
    EXPECT_TRUE(base.endsWith(DistinguishedName("")));
    // The comparison goes by levels and not by text: the second name ends in the characters of the
    // base, but its comma is escaped, so it is a single level, and in the third the last level is
    // adc=a.
    for (const char* outside : {"dc=a,dc=b", "cn=x\\,dc=a", "cn=x,adc=a", ""})
        EXPECT_FALSE(DistinguishedName(outside).endsWith(base)) << outside;
}

TEST_F(ExtractionTest, KeepsOddNamesApartAndFindsTheirMemberships)
{
    serve(person("cn=Doe\\, Jo", {"cn: Doe, Jo"}) + person("cn=a+uid=1", {"cn: a", "uid: 1"}) +
          person("cn=a+uid=2", {"cn: a", "uid: 2"}) +
          person("cn=tab\\09\\\\\\#", {"cn:: " + QByteArray("tab\t\\#").toBase64()}) +
          ldif("cn=All", "group",
               {"member: CN=DOE\\2C JO,$BASE", "member: uid=2+cn=a,$BASE",
                "member: cn=elsewhere,dc=other"}));
    // The base is written in another case than the server's own names, and the members of the
    // group are spelled differently from their entries. They have to be matched all the same,
    // while the member outside the base gets no row.
    server.base_dn = "DC=Example,DC=Org";
    ASSERT_EQ(extract(), Status::Ok);
    const QStringList first = rows();
    EXPECT_THAT(first, UnorderedElementsAre(
                           "Domain DC=Example,DC=Org", "Group cn=All 'All'",
                           "User cn=Doe\\, Jo 'Doe\\, Jo' Doe, Jo", "User cn=a+uid=1 '1' 1",
                           "User cn=a+uid=2 '2' 2", "User cn=tab\t\\\\\\# 'Tab\t\\\\\\#' tab\t\\#",
                           "Clone cn=All > cn=Doe\\, Jo", "Clone cn=All > cn=a+uid=2"));
    // A second run over the same directory must recognize each odd name and not add it again.
    ASSERT_EQ(extract(), Status::Ok);
    EXPECT_EQ(rows(), first);
}

TEST_F(ExtractionTest, ANameTooLongForTheIndexesHarmsNoOtherEntry)
{
    // Each round adds 86 characters, so it takes 47 rounds and gives 4,042. A plus sign would
    // split the name into two parts, hence the replacement.
    QString longName; // doesn't compress
    for (int i = 0; longName.size() < 4000; ++i)
        longName += QCryptographicHash::hash(QByteArray::number(i), QCryptographicHash::Sha512)
                        .toBase64(QByteArray::OmitTrailingEquals)
                        .replace('+', '-');
    ExtractTable table(database.connection(), 1, kDirectoryBase);
    // The user's DN is too long, so this entry is left out. The group has a short DN and an
    // overlong display name, and keeps its row.
    table.mergeObject("cn=" + longName + ',' + kDirectoryBase, LDAPExtractionType::User, {}, "ann");
    table.mergeObject("ou=Staff," + kDirectoryBase, LDAPExtractionType::Group, {}, longName);
    table.write();
    EXPECT_EQ(rows().size(), 2); // the domain and the group
    // Copies the display names to the table that gets them later. This fails if the group's name
    // was stored in its full length.
    database.run("INSERT INTO admin.user_clone_group (type, name) "
                 "SELECT type, pretty_name FROM admin.ldap_extract_tmp");
}

TEST_F(ExtractionTest, ABaseThatIsAnEntryItselfIsTheDomain)
{
    serve(ldif("cn=All", "group", {"member: cn=ann,cn=All,$BASE"}) + person("cn=ann,cn=All"));
    // The base is the group itself. Its row becomes the domain, but it is still a group with a
    // member, so the membership has to appear below it.
    server.base_dn = "cn=All," + kDirectoryBase;
    ASSERT_EQ(extract(), Status::Ok);
    EXPECT_THAT(rows(), UnorderedElementsAre("Domain cn=All 'All'", "User cn=ann,cn=All 'Ann' ann",
                                             "Clone cn=All > cn=ann,cn=All"));
}

TEST_F(ExtractionTest, AMemberIsTheRowThatWasSeenAndNotItsOrphanedNamesake)
{
    serve(person("cn=pc") + ldif("cn=All", "group", {"member: CN=PC,$BASE"}));
    ASSERT_EQ(extract(), Status::Ok);
    // A computer takes the exact name of a user who is gone. The user's row stays for a while, so
    // two rows have one name, and the group's member must lead to the computer, while the old
    // membership goes with the old row.
    slapd->remove("cn=pc");
    slapd->add(ldif("cn=pc", "device computer"));
    ASSERT_EQ(extract(), Status::Ok);
    EXPECT_THAT(rows(), IsSupersetOf({"Computer cn=pc 'pc'", "User cn=pc 'Pc' pc (gone 1)",
                                      "Clone cn=All > cn=pc", "Clone cn=All > cn=pc (gone 1)"}));
}

TEST_F(ExtractionTest, AnEntryKeepsItsRowHoweverItsNameIsSpelled)
{
    serve(ldif("ou=People", "organizationalUnit") + person("cn=ann,ou=People") +
          ldif("cn=Staff,ou=People", "group", {"member: cn=ann,ou=People,$BASE"}));
    server.base_dn = "ou=People, " + kDirectoryBase;
    ASSERT_EQ(extract(), Status::Ok);
    // The ids, flags and names of all rows in one text: equal texts mean that no row was replaced,
    // marked or renamed.
    const auto stored = [&] {
        return database.read("SELECT string_agg(concat_ws(' ', id, flags, dn), '|' ORDER BY id) "
                             "FROM admin.ldap_extract_tmp");
    };
    const QString first = stored();
    // The group comes back in capitals. Its row and the stored DN stay, and only the display name
    // follows the new spelling.
    slapd->remove("cn=Staff,ou=People");
    slapd->add(ldif("cn=STAFF,ou=People", "group", {"member: cn=ann,ou=People,$BASE"}));
    for (const char* spelling : {"OU=people,DC=example , DC=org", "ou=People,dc=example,dc=org"}) {
        server.base_dn = spelling;
        ASSERT_EQ(extract(), Status::Ok);
        EXPECT_EQ(stored(), first);
    }
    EXPECT_EQ(rows().filter("'STAFF'").size(), 1);

    // A wider base makes new rows, but a rule that names the group still finds it.
    server.base_dn = "dc=example, dc=org";
    ASSERT_EQ(extract(), Status::Ok);
    // The new row takes over the stored spelling cn=Staff, although the directory says STAFF by
    // now. So the query finds two rows under one DN: the older with the flags 4 and the new one
    // with 0.
    EXPECT_EQ(database.read("SELECT string_agg(flags::text, ' ' ORDER BY id) "
                            "FROM admin.ldap_extract_tmp "
                            "WHERE dn = 'cn=Staff,ou=People, dc=example,dc=org'"),
              "4 0");
}

TEST_F(ExtractionTest, ReadsALongListOfMembersInRanges)
{
    QString entries;
    QStringList members;
    for (int i = 0; i < 5; ++i) {
        entries += ldif(fillText("cn=u%1", i), "device user");
        // Active Directory hands out long lists in pieces, whose range is part of the attribute's
        // name. Members 0 and 1 are in 0-1, 2 and 3 in 2-3, and 4 alone in 4-5, so reading just
        // the first piece would give two memberships instead of five.
        members.append(fillText("member;range=%1: cn=u%2,$BASE",
                                i < 2   ? "0-1"
                                : i < 4 ? "2-3"
                                        : "4-5",
                                i));
    }
    serve(entries + ldif("cn=All", "group", members), kActiveDirectory);
    ASSERT_EQ(extract(), Status::Ok);
    EXPECT_EQ(rows().filter("Clone cn=All >").size(), 5);
}

TEST_F(ExtractionTest, WritesOnlyTheRowsThatDiffer)
{
    serve(person("cn=ann", {"uid: a"}) + person("cn=bob") + person("cn=cy") + person("cn=dee"));
    // Extracts at the given time and lists the rows that were written, with their dates.
    // PostgreSQL's xmin is the transaction that wrote a row, so a rewritten row has a higher one
    // than any before. The 0 in front of the number keeps the query valid for an empty table,
    // where before is empty too.
    const auto written = [&](int time) {
        const QString before = database.read("SELECT max(xmin::text::bigint) "
                                             "FROM admin.ldap_extract_tmp");
        setCurrentTimeOverride(time);
        EXPECT_EQ(extract(), Status::Ok);
        return database.read(
            "SELECT string_agg(rdn || '@' || last_modified_date, ' ' ORDER BY rdn) "
            "FROM admin.ldap_extract_tmp WHERE xmin::text::bigint > 0" +
            before);
    };
    // The row of the domain has an empty rdn and shows up as @1.
    EXPECT_EQ(written(1), "@1 cn=ann@1 cn=bob@1 cn=cy@1 cn=dee@1");
    EXPECT_EQ(written(2), "");
    slapd->modify("dn: cn=ann,$BASE\nchangetype: modify\nreplace: uid\nuid: b\n");
    slapd->remove("cn=bob");
    EXPECT_EQ(written(3), "cn=ann@3 cn=bob@3");
    // Bob's row is written again, because the count of his absences rises to 2, but its date stays
    // at 3: nothing about the entry itself has changed.
    EXPECT_EQ(written(4), "cn=bob@3");
    EXPECT_THAT(rows(), IsSupersetOf({"User cn=ann 'b' b", "User cn=bob 'Bob' bob (gone 2)"}));
}

TEST_F(ExtractionTest, TheMarginIsExactAndBeyondItOnlyTheCountersChange)
{
    // 99 users and the domain make 100 entries, so 7 that vanish are exactly the 7 % allowed.
    QString entries;
    for (int i = 1; i < 100; ++i)
        entries += person(fillText("cn=u%1", i));
    serve(entries);
    server.orphan_limit_pcnt = 7;
    ASSERT_EQ(extract(), Status::Ok);
    for (int i = 1; i <= 7; ++i)
        slapd->remove(fillText("cn=u%1", i));
    ASSERT_EQ(extract(), Status::Ok); // 7 of 100

    // Those seven are kept for a while, but they can't vanish again.
    for (int i = 8; i <= 14; ++i)
        slapd->remove(fillText("cn=u%1", i));
    slapd->add(person("cn=newcomer"));
    const CapturedLog log;
    // 93 entries were left and the newcomer makes 94. Another 7 gone are 7.4 %, so the run is
    // refused: the newcomer isn't added and u8 keeps its flags, but the counts of absences go up
    // for both groups of seven.
    EXPECT_EQ(extract(), Status::TooManyOrphans); // 7 of 94
    EXPECT_TRUE(log.text().contains("7 of 94 entries are gone, that is 7.4 %, and the safety "
                                    "margin is 7 %"));
    EXPECT_THAT(rows().filter("newcomer"), IsEmpty());
    EXPECT_EQ(rows().filter("(gone 2)").size(), 7);
    EXPECT_EQ(database.read("SELECT flags || ' ' || disappeared_times_count "
                            "FROM admin.ldap_extract_tmp WHERE rdn = 'cn=u8'"),
              "0 1");
    // With u8 back, 6 of 94 are gone, which is 6.4 % and within the margin.
    slapd->add(person("cn=u8"));
    EXPECT_EQ(extract(), Status::Ok); // 6 of 94
    EXPECT_EQ(rows().filter("newcomer").size(), 1);
}

TEST_F(ExtractionTest, UsersWhoseAccountNamesAreHiddenCountAsGone)
{
    serve(person("cn=ann", {"uid: ann"}) + person("cn=bob", {"uid: bob"}), kSamba);
    ASSERT_EQ(extract(), Status::Ok);
    // The entries are still there, but without a uid they are no usable accounts. Counting both as
    // gone stops the run and keeps the rows with their account names.
    for (const char* user : {"ann", "bob"})
        slapd->modify(fillText("dn: cn=%1,$BASE\nchangetype: modify\ndelete: uid\n", user));
    EXPECT_EQ(extract(), Status::TooManyOrphans);
    EXPECT_THAT(rows(), IsSupersetOf({"User cn=ann 'x' ann", "User cn=bob 'x' bob"}));
}

TEST_F(ExtractionTest, AUnitThatHadAUsersAccountNameIsNotGone)
{
    serve(ldif("ou=Staff", "organizationalUnit") + person("cn=ann,ou=Staff"));
    // With a margin of 0 a single entry that counts as gone would fail the run.
    server.orphan_limit_pcnt = 0;
    ASSERT_EQ(extract(), Status::Ok);
    // As earlier versions have stored it.
    database.run("UPDATE admin.ldap_extract_tmp SET uid_part = 'ann'");
    EXPECT_EQ(extract(), Status::Ok);
    EXPECT_THAT(rows(), UnorderedElementsAre("Domain dc=example,dc=org", "Group ou=Staff",
                                             "User cn=ann,ou=Staff 'Ann' ann"));
}

TEST_F(ExtractionTest, AServerWhosePasswordCannotBeReadIsNotAsked)
{
    serve(person("cn=ann"));
    // An empty password alone could also mean that none was set. The flag tells the two apart, and
    // the extraction ends before it tries to connect.
    server.password.clear();
    server.isPasswordUnreadable = true;
    const CapturedLog log;
    EXPECT_EQ(extract(), Status::ConnectionFailed);
    EXPECT_TRUE(log.text().contains("password can't be decrypted: enter the password again"));
    EXPECT_FALSE(log.text().contains("LDAPConnection::init"));
    server.username.clear(); // then nobody needs it
    EXPECT_EQ(extract(), Status::Ok);
}

TEST_F(ExtractionTest, MembersWithoutARowAreOneLine)
{
    serve(person("cn=ann") +
          ldif("cn=All", "group",
               {"member: cn=a,dc=other", "member: cn=b,dc=other", "member: cn=ann,$BASE"}));
    const CapturedLog log;
    setLogLevel(kLogInfo);
    ASSERT_EQ(extract(), Status::Ok);
    EXPECT_TRUE(log.text().contains("2 members of groups are neither"));
    // Two members are outside, yet the log mentions their domain once: the lines don't grow with
    // the number of such members.
    EXPECT_EQ(log.count("dc=other"), 1);
}

TEST_F(ExtractionTest, ASlowServerIsGivenUpAndTheLogSaysHowFarItCame)
{
    serve(person("cn=ann") + person("cn=bob"));
    LDAPConnection directory(server, {.extraction = 3s});
    directory.authenticate(server.username, server.password);
    int read = 0;
    const auto search = [&] {
        directory.search({"the users", kDirectoryBase, LDAPSearch::Subtree, "(sn=x)", {"cn"}, 1},
                         [&](LDAPEntry&&) {
                             // Handling the first entry takes up the 3 seconds that the whole
                             // extraction has. The second may have arrived by then, hence 1 or 2
                             // in the message, but it isn't handed over any more.
                             ++read;
                             std::this_thread::sleep_for(3s);
                         });
    };
    EXPECT_THAT(search, testing::ThrowsMessage<ldap_error>(
                            testing::ContainsRegex("during \"the users\" and with [12] entries")));
    EXPECT_EQ(read, 1);
}

TEST_F(ExtractionTest, ASearchThatTheServerCutsShortIsNoSmallerDirectory)
{
    QString entries = ldif("cn=Staff", "posixGroup", {"gidNumber: 1"});
    // Counts from 0 to 1000, so these are 1,001 computers, one more than the server gives in one
    // answer. If the cut answer were taken as complete, the rest would look as if it were gone.
    // Without pc0 there are 1,000 and the extraction succeeds.
    for (int i = 0; i <= 1000; ++i)
        entries += ldif(fillText("cn=pc%1", i), "device apple-computer");
    serve(entries, kOpenDirectory); // which doesn't page
    EXPECT_EQ(extract(), Status::DirectoryError);
    EXPECT_THAT(rows(), IsEmpty());
    slapd->remove("cn=pc0");
    EXPECT_EQ(extract(), Status::Ok);
}

TEST_F(ExtractionTest, AFailedWriteLeavesNothingHalfDone)
{
    serve(person("cn=ann") + person("cn=bob"));
    server.username.clear(); // anonymously
    ASSERT_EQ(extract(), Status::Ok);
    const QStringList before = rows();
    slapd->remove("cn=bob");
    slapd->add(person("cn=cy"));
    // Makes the database refuse the new entry, while Bob's absence, which belongs to the same run,
    // could be stored. As the rows stay equal to those before, the run is written as a whole or
    // not at all.
    database.run("ALTER TABLE admin.ldap_extract_tmp ADD CHECK (rdn <> 'cn=cy')");
    EXPECT_EQ(extract(), Status::DatabaseError);
    EXPECT_EQ(rows(), before);
}

TEST_F(ExtractionTest, APeerThatAcceptsAndStaysSilentIsGivenUp)
{
    serve(person("cn=ann"));
    ASSERT_EQ(extract(), Status::Ok);
    const QStringList before = rows();
    // Nothing takes connections from this server, but the system completes them for a listening
    // socket, so the client connects and then waits for an answer that doesn't come.
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress::LocalHost));
    server.port = silent.serverPort();
    server.server_cert_check = 1;
    // The loop counts in the record itself, so each extraction uses the next protocol. 20 seconds
    // are far more than the timeouts of 1 second need, and only a wait without an end exceeds
    // them.
    for (server.protocol = 0; server.protocol <= 2; ++server.protocol) {
        const QDeadlineTimer generous(20s);
        EXPECT_EQ(extract({1s, 1s}), Status::DirectoryError) << server.protocol;
        EXPECT_FALSE(generous.hasExpired()) << server.protocol;
    }
    EXPECT_EQ(rows(), before);
}

TEST_F(ExtractionTest, AServerThatStopsAmidAHandshakeOrAnAnswerIsGivenUp)
{
    serve({});
    // Gives the bytes that weren't needed, or -1 when there was no session.
    const auto logOn = [this](int protocol, qint64 bytes) -> qint64 {
        DB_LDAPServer record = slapd->record(kEDirectory, protocol);
        record.server_cert_check = 1;
        auto silent = std::make_unique<FallingSilent>(record.port, bytes);
        record.port = silent->serverPort();
        LDAPConnection directory(record, {1s, 1s});
        // authenticate() blocks, so it runs on another thread, while this one passes the bytes on
        // during waitFor().
        auto session = std::async(
            std::launch::async, [&] { directory.authenticate(record.username, record.password); });
        EXPECT_TRUE(waitFor([&] { return session.wait_for(0s) == std::future_status::ready; }));
        // Has to be read before the relay is destroyed in the next step.
        const qint64 left = silent->bytesLeft;
        silent.reset(); // ends a wait that would have no end
        try {
            session.get();
            return left;
        } catch (const ldap_error&) {
            return -1;
        }
    };
    for (const int protocol : {0, 1, 2}) {
        // The first logon gets more than it needs and so measures the need: if 97,000 of 100,000
        // bytes are left, it took 3,000, and the cuts come after 1, 1,500 and 2,990 bytes. That is
        // at the very start, amid the handshake or the answer, and just before the end.
        const qint64 enough = 100'000, left = logOn(protocol, enough), needed = enough - left;
        ASSERT_GE(left, 0) << protocol;
        for (const qint64 bytes : {qint64(1), needed / 2, needed - 10})
            EXPECT_EQ(logOn(protocol, bytes), -1) << protocol << ": " << bytes << " of " << needed;
    }
}
