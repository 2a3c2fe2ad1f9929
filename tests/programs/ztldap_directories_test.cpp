// What arrives from each kind of directory server, and over which connections.
#include "ztldap_fixture.h"

#include "runtime/paths.h"

#include <sys/mount.h>

using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::UnorderedElementsAre;

namespace {

// Puts a shell script in the place of the Python interpreter. It answers just the one call that
// asks certifi for its CA bundle, with the path given here; for other arguments it prints nothing
// and ends with an error. A failed ASSERT in here leaves this helper, not the test that called it.
void installPythonThatPrints(const QString& bundle)
{
    QDir().mkpath(QFileInfo(pythonInterpreterPath()).path());
    QFile script(pythonInterpreterPath());
    ASSERT_TRUE(script.open(QIODevice::WriteOnly));
    // "$*" joins the arguments with spaces, so -c and its program text are compared as one string.
    // The path stands unquoted in the script and must not contain what a shell would split or
    // expand.
    script.write("#!/bin/sh\n[ \"$*\" = '-c import certifi; print(certifi.where())' ] && echo " +
                 bundle.toUtf8());
    // QFile closes the file when the function returns; until then the text may still sit in its
    // buffer.
    script.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
}

QString account(const QString& uid, const QString& name, const QString& guid)
{
    return ldif("uid=" + uid + ",ou=open", "account posixAccount apple-user",
                {"cn: " + name, "uidNumber: 1", "gidNumber: 1", "homeDirectory: /",
                 "apple-generateduid: " + guid});
}

} // namespace

// One slapd serves three subtrees, and the base of each record confines it to the one written for
// its kind. The lists below must match exactly, so a surplus row fails as well.
TEST(Ztldap, ReadsTheThreeKindsThatSlapdPlays)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    // Some entries are traps. The GUID U(1)* and the member C* hold characters with a meaning in
    // LDAP filters: ann must be found by hers, and C* must not match C1 or C2. U2 belongs to two
    // accounts, so that membership is ambiguous and gives no clone. The computer localhost$ gives
    // no row, nor does its membership through C2. In ou=smb, plain names its member by uid and
    // gets no clone, while full names the same person by DN and gets one.
    const DirectoryServer slapd(
        system.certificates(),
        ldif("ou=e", "organizationalUnit") + ldif("ou=People,ou=e", "organizationalUnit") +
            ldif("cn=alice,ou=People,ou=e", "inetOrgPerson", {"sn: Archer", "uid: aarcher"}) +
            person("cn=bob,ou=People,ou=e") + ldif("cn=pc1,ou=e", "person computer", {"sn: x"}) +
            ldif("cn=Staff,ou=e", "group",
                 {"member: cn=alice,ou=People,ou=e,$BASE", "member: cn=pc1,ou=e,$BASE"}) +
            ldif("cn=All,ou=e", "group", {"member: cn=Staff,ou=e,$BASE"}) +

            ldif("ou=open", "organizationalUnit") + account("ann", "Ann Ames", "U(1)*") +
            account("twin1", "Twin", "U2") + account("twin2", "Twin", "U2") +
            ldif("cn=mac,ou=open", "device apple-computer",
                 {"apple-realname: Mac$", "apple-generateduid: C1"}) +
            ldif("cn=self,ou=open", "device apple-computer",
                 {"apple-realname: localhost$", "apple-generateduid: C2"}) +
            ldif("cn=art,ou=open", "posixGroup apple-group",
                 {"gidNumber: 1", "apple-group-realname: Art Class", "apple-generateduid: G1",
                  "apple-group-memberguid: U(1)*", "apple-group-memberguid: U2",
                  "apple-group-memberguid: C*", "apple-group-memberguid: C2"}) +
            ldif("cn=school,ou=open", "posixGroup apple-group",
                 {"gidNumber: 2", "apple-group-nestedgroup: G1", "apple-group-memberguid: C1"}) +

            ldif("ou=smb", "organizationalUnit") +
            ldif("cn=sam,ou=smb", "inetOrgPerson", {"sn: Smith", "uid: ssmith"}) +
            ldif("cn=ws1,ou=smb", "person", {"sn: x"}) +
            ldif("cn=plain,ou=smb", "posixGroup", {"gidNumber: 1", "memberUid: ssmith"}) +
            ldif("cn=full,ou=smb", "posixGroup",
                 {"gidNumber: 2", "memberUid: cn=sam,ou=smb,$BASE"}));
    const auto enter = [&](int type, const QString& unit) {
        DB_LDAPServer server = slapd.record(type);
        server.base_dn = unit + ',' + kDirectoryBase;
        return system.enter(server);
    };
    const qint64 e = enter(kEDirectory, "ou=e"), open = enter(kOpenDirectory, "ou=open"),
                 samba = enter(kSambaLdap, "ou=smb");
    // ServerType ends at 3, so the importer doesn't know this type. It gets the status 5, and the
    // three servers before it are still read.
    enter(4, "ou=e");

    system.importOnce();
    EXPECT_EQ(system.statuses(), "0 0 0 5");
    // A unit below the base arrives as a group without a quoted name. bob is given no uid, and his
    // login follows his cn. Clone stands for a user or computer in a group, Group Clone for a
    // group in a group.
    EXPECT_THAT(
        system.rows(e),
        UnorderedElementsAre(
            "Domain ou=e", "Group ou=People,ou=e", "Group cn=Staff,ou=e 'Staff'",
            "Group cn=All,ou=e 'All'", "Computer cn=pc1,ou=e 'pc1'",
            "User cn=alice,ou=People,ou=e 'aarcher' aarcher",
            "User cn=bob,ou=People,ou=e 'Bob' bob", "Clone cn=Staff,ou=e > cn=alice,ou=People,ou=e",
            "Clone cn=Staff,ou=e > cn=pc1,ou=e", "Group Clone cn=All,ou=e > cn=Staff,ou=e"));
    EXPECT_THAT(system.rows(open),
                UnorderedElementsAre(
                    "Domain ou=open", "Group cn=art,ou=open 'Art Class'",
                    "Group cn=school,ou=open 'School'", "Computer cn=mac,ou=open 'Mac'",
                    "User uid=ann,ou=open 'Ann Ames' ann", "User uid=twin1,ou=open 'Twin' twin1",
                    "User uid=twin2,ou=open 'Twin' twin2", "Clone cn=art,ou=open > uid=ann,ou=open",
                    "Clone cn=school,ou=open > cn=mac,ou=open",
                    "Group Clone cn=school,ou=open > cn=art,ou=open"));
    EXPECT_THAT(system.rows(samba),
                UnorderedElementsAre("Domain ou=smb", "Group cn=plain,ou=smb 'plain'",
                                     "Group cn=full,ou=smb 'full'", "Computer cn=ws1,ou=smb 'ws1'",
                                     "User cn=sam,ou=smb 'Smith' ssmith",
                                     "Clone cn=full,ou=smb > cn=sam,ou=smb"));

    QStringList types;
    for (const QJsonValue server : system.lastReport())
        types.append(server["type"].toString("none"));
    EXPECT_EQ(types.join(' '), "EDirectory OpenDirectory SambaLDAP none");

    // Whole rows as text, ids included, and then where the id sequence of the temporary table
    // stands. Equal strings mean that unchanged entries keep their rows and that the sequence
    // doesn't run on from import to import.
    const auto everything = [&] {
        return system.database.read("SELECT string_agg(e::text, '' ORDER BY id) || "
                                    "(SELECT last_value FROM admin.ldap_extract_tmp_id_seq) "
                                    "FROM admin.ldap_extract e");
    };
    const QString first = everything();
    // Without this line in the log, the equality below could also come from an import that did
    // nothing.
    EXPECT_TRUE(system.importOnce().contains("copy ldap_extract_tmp table to ldap_extract - done"));
    EXPECT_EQ(everything(), first);
}

TEST(Ztldap, ReadsAnActiveDirectoryOverAllThreeProtocols)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    // The records below keep the certificate check as record() sets it, and with that setting TLS
    // fails unless the importer learns of this CA.
    installPythonThatPrints(caForClientsCertificatePath());
    // The escaped comma and equals sign belong to the names. Splitting a DN at any comma would
    // tear "Doe\, Jo" apart and lose the clone.
    const DirectoryServer samba(
        system.certificates(),
        ldif("OU=School", "organizationalUnit") +
            ldif("CN=Doe\\, Jo,OU=School", "user",
                 {"sAMAccountName: jdoe", "displayName: Jo Doe"}) +
            ldif("CN=a\\=b,OU=School", "user", {"sAMAccountName: ab"}) +
            ldif("CN=PC1,OU=School", "computer", {"sAMAccountName: PC1$"}) +
            ldif("CN=Class,OU=School", "group",
                 {"member: CN=Doe\\, Jo,OU=School,$BASE", "member: CN=a\\=b,OU=School,$BASE",
                  "member: CN=PC1,OU=School,$BASE"}) +
            ldif("CN=All,OU=School", "group", {"member: CN=Class,OU=School,$BASE"}),
        DirectoryServer::Samba);
    for (const int protocol : {kPlain, kLdaps, kStartTls})
        system.enter(samba.record(kActiveDirectory, protocol));

    system.importOnce();
    EXPECT_EQ(system.statuses(), "0 0 0");
    const QStringList rows = system.rows(1);
    // A Samba domain brings entries of its own, so the exact comparison is confined to rows that
    // mention School.
    EXPECT_THAT(rows.filter("School"),
                UnorderedElementsAre(
                    "Group OU=School", "Group CN=Class,OU=School 'Class'",
                    "Group CN=All,OU=School 'All'", "Computer CN=PC1,OU=School 'PC1'",
                    "User CN=Doe\\, Jo,OU=School 'Jo Doe' jdoe", "User CN=a\\=b,OU=School 'ab' ab",
                    "Clone CN=Class,OU=School > CN=Doe\\, Jo,OU=School",
                    "Clone CN=Class,OU=School > CN=a\\=b,OU=School",
                    "Clone CN=Class,OU=School > CN=PC1,OU=School",
                    "Group Clone CN=All,OU=School > CN=Class,OU=School"));
    // The base in the server's own spelling.
    EXPECT_THAT(rows, IsSupersetOf({"Domain DC=example,DC=org"}));
    EXPECT_THAT(rows.filter("MISPLACED"), IsEmpty());
    EXPECT_EQ(system.rows(2), rows);
    EXPECT_EQ(system.rows(3), rows);
}

TEST(Ztldap, FindsTheAddressOfANameThatAnswers)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    QFile hosts("/private/hosts");
    ASSERT_TRUE(hosts.open(QIODevice::WriteOnly));
    hosts.write("::1 localhost\n127.0.0.1 localhost\n"); // in the order in which they are tried
    hosts.close();
    ASSERT_EQ(mount("/private/hosts", "/etc/hosts", nullptr, MS_BIND, nullptr), 0);
    const DirectoryServer slapd(system.certificates(), person("cn=ann")); // on the second
    for (const int protocol : {kPlain, kLdaps, kStartTls}) {
        DB_LDAPServer server = slapd.record(kEDirectory, protocol);
        server.host = "localhost";
        // In this field 1 turns the check off, as the statuses in the next test show, so a failure
        // here comes from the address and not from the certificate.
        server.server_cert_check = 1;
        system.enter(server);
    }
    system.importOnce();
    EXPECT_EQ(system.statuses(), "0 0 0");
}

TEST(Ztldap, EachServerHasItsOwnCertificateCheck)
{
    if (!inOwnFolders(Network::Own))
        return;
    ImportSystem system;
    const DirectoryServer slapd(system.certificates(), person("cn=ann"));
    for (const int protocol : {kLdaps, kStartTls}) {
        DB_LDAPServer server = slapd.record(kEDirectory, protocol);
        // The ids 1 to 4 become LDAPS with 1 and 0, then StartTLS with 1 and 0. A 0 demands the
        // check and fails with the status 3 as long as the CA is unknown; a 1 lets the connection
        // through.
        for (const int check : {1, 0}) {
            server.server_cert_check = check;
            system.enter(server);
        }
    }
    // One process serves both ticks, so the bundle installed between them must be found without a
    // restart.
    ImporterProcess importer;
    ASSERT_TRUE(importer.waitForTick());
    EXPECT_EQ(system.statuses(), "0 3 0 3");

    installPythonThatPrints(caForClientsCertificatePath());
    // The servers have just been tried and would not be due yet; manual_sync asks for them at the
    // next tick.
    system.database.run("UPDATE admin.ldap_server SET manual_sync = true");
    ASSERT_TRUE(importer.waitForTick());
    EXPECT_EQ(system.statuses(), "0 0 0 0");
}
