// What an administrator enters wrong costs nobody a group, and the log names the cause.
#include "ztldap_fixture.h"

#include "runtime/text.h"

using testing::HasSubstr;

// A correct import makes the rows, then each mistake is made alone in a fresh copy of the record.
// The import must log the cause, store the status and leave the rows as they were.
TEST(Ztldap, TheLogNamesTheMistakeAndTheGroupsStay)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    const DirectoryServer slapd(
        system.certificates(),
        person("cn=ann") + person("cn=bob") +
            ldif("cn=Staff", "group", {"member: cn=ann,$BASE", "member: cn=bob,$BASE"}));
    const DB_LDAPServer server = slapd.record(kEDirectory);
    // Restarting the sequence gives the new record the id 1 again, so the rows of the first import
    // count as its own and are at risk from the mistake.
    const auto enter = [&](const DB_LDAPServer& record) {
        system.database.run("DELETE FROM admin.ldap_server;"
                            "ALTER SEQUENCE admin.ldap_server_id_seq RESTART");
        system.enter(record);
    };
    enter(server);
    system.importOnce();
    const QStringList rows = system.rows(1);
    // The domain, two users, the group and its two clones. The server type case relies on this
    // number: 4 of 6 gone is 66.7 %, above the margin of 50 %.
    ASSERT_EQ(rows.size(), 6);

    // The CA case takes a whole new record for LDAPS, whereas the protocol case changes that one
    // field and so speaks TLS to the plain port.
    const struct {
        const char* mistake;
        std::function<void(DB_LDAPServer&)> make;
        const char* status;
        const char* reason;
    } cases[] = {
        {"form of the host", [](auto& s) { s.host = "ldap://" + s.host; }, "3", "a bare name"},
        {"host", [](auto& s) { s.host = "nosuch.example"; }, "3", "check host \"nosuch.example\""},
        {"port", [](auto& s) { s.port = 1; }, "3", "Connection refused; check host"},
        {"password", [](auto& s) { s.password = "wrong"; }, "3", "Invalid credentials"},
        {"base", [](auto& s) { s.base_dn = "ou=no," + s.base_dn; }, "3",
         "No such object (search base \"ou=no,dc=example,dc=org\")"},
        {"CA", [&](auto& s) { s = slapd.record(kEDirectory, kLdaps); }, "3",
         "whether /etc/ssl/certs/ca-certificates.crt has its CA"},
        {"protocol", [](auto& s) { s.protocol = kLdaps; }, "3", "check whether it speaks LDAPS"},
        {"server type", [](auto& s) { s.server_type = kActiveDirectory; }, "8",
         "4 of 6 entries are gone, that is 66.7 %, and the safety margin is 50 %"},
        {"no server type", [](auto& s) { s.server_type = 4; }, "5", "of the type 4"},
    };
    for (const auto& [mistake, make, status, reason] : cases) {
        SCOPED_TRACE(mistake);
        DB_LDAPServer wrong = server;
        make(wrong);
        enter(wrong);
        EXPECT_THAT(system.importOnce().toStdString(), HasSubstr(reason));
        EXPECT_EQ(system.statuses(), status);
        // Rows of missing entries would be shown as gone, so even a mark on a row fails here.
        EXPECT_EQ(system.rows(1), rows);
    }

    // At the first import there is nothing yet that could be missed.
    DB_LDAPServer wrong = server;
    wrong.server_type = kOpenDirectory;
    // The record of the last case stays as id 1 and gives the 5 below. This one becomes id 2, has
    // no earlier rows to lose, and so ends with 0 and a remark in the log.
    system.enter(wrong);
    EXPECT_THAT(system.importOnce().toStdString(), HasSubstr("shows no group, computer or user"));
    EXPECT_EQ(system.statuses(), "5 0");
}

TEST(Ztldap, AGroupKeepsItsItemWhileItsNameAndPlaceMeanTheSame)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    DirectoryServer slapd(system.certificates(), ldif("ou=School", "organizationalUnit") +
                                                     person("cn=ann,ou=School") +
                                                     ldif("cn=Staff,ou=School", "group",
                                                          {"member: cn=ann,ou=School,$BASE"}));
    DB_LDAPServer server = slapd.record(kEDirectory);
    server.flags = 1;
    // Seven imports follow, so a row whose entry is gone can still be seen at the end.
    server.keep_removed = 9;
    const qint64 id = system.enter(server);
    const auto setBase = [&](const QString& base) {
        system.database.run(
            fillText("UPDATE admin.ldap_server SET base_dn = '%1' WHERE id = %2", base, id));
    };
    const auto rename = [&](const char* from, const char* to) {
        slapd.modify(fillText("dn: %1,ou=School,$BASE\nchangetype: modrdn\nnewrdn: %2\n"
                              "deleteoldrdn: 1\n",
                              from, to));
    };
    // The cases build on one another and must keep their order. A place counts relative to the
    // base: under ou=School the same group has another place, so it gets item 2 once the raised
    // margin lets the import through, and the wider base brings item 1 back. Spelling alone
    // changes nothing, which is why item 1 still reads cn=Staff after the rename to cn=STAFF.
    const struct {
        const char* change;
        std::function<void()> make;
        const char* status;
        const char* items; // of the group, in the order in which they were made
    } cases[] = {
        {"none", [] {}, "0", "1 cn=Staff"},
        {"spelling of the base", [&] { setBase("DC=Example, dc=ORG"); }, "0", "1 cn=Staff"},
        {"spelling of the group", [&] { rename("cn=Staff", "cn=STAFF"); }, "0", "1 cn=Staff"},
        {"narrower base", [&] { setBase("ou=School,dc=example,dc=org"); }, "8", "1 cn=Staff"},
        {"narrower base, and the margin raised",
         [&] { system.database.run("UPDATE admin.ldap_server SET orphan_limit_pcnt = 100"); }, "0",
         "1 cn=Staff gone, 2 cn=STAFF"},
        {"wider base", [&] { setBase(kDirectoryBase); }, "0", "1 cn=Staff, 2 cn=STAFF gone"},
        {"name of the group", [&] { rename("cn=STAFF", "cn=Crew"); }, "0",
         "1 cn=Staff gone, 2 cn=STAFF gone, 3 cn=Crew"},
    };
    for (const auto& [change, make, status, items] : cases) {
        SCOPED_TRACE(change);
        make();
        system.importOnce();
        EXPECT_EQ(system.statuses(), status);
        // What the admin server does then.
        system.database.run("UPDATE admin.ldap_extract SET ucg_id = (SELECT max(coalesce(ucg_id, "
                            "0)) + 1 FROM admin.ldap_extract) WHERE coalesce(ucg_id, 0) = 0 "
                            "AND rdn ~* 'cn=(staff|crew)'");
        // Flag 4 marks a row that is gone. The update above gives a new group the highest number
        // plus one, so sorting by ucg_id follows the order of the imports.
        EXPECT_EQ(system.database.read(
                      "SELECT string_agg(concat_ws(' ', ucg_id, rdn, CASE WHEN flags & 4 <> 0 "
                      "THEN 'gone' END), ', ' ORDER BY ucg_id) FROM admin.ldap_extract "
                      "WHERE ucg_id > 0"),
                  items);
    }
}
