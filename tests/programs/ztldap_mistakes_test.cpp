// What an administrator enters wrong costs nobody a group, and the log names the cause.
#include "ztldap_fixture.h"

using testing::HasSubstr;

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
    const auto enter = [&](const DB_LDAPServer& record) {
        system.database.run("DELETE FROM admin.ldap_server;"
                            "ALTER SEQUENCE admin.ldap_server_id_seq RESTART");
        system.enter(record);
    };
    enter(server);
    system.importOnce();
    const QStringList rows = system.rows(1);
    ASSERT_EQ(rows.size(), 6);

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
        EXPECT_EQ(system.rows(1), rows);
    }

    // At the first import there is nothing yet that could be missed.
    DB_LDAPServer wrong = server;
    wrong.server_type = kOpenDirectory;
    system.enter(wrong);
    EXPECT_THAT(system.importOnce().toStdString(), HasSubstr("shows no group, computer or user"));
    EXPECT_EQ(system.statuses(), "5 3");
}
