/*
 * Checks the store that downloads the revocation lists of the client CAs and answers whether a
 * certificate is revoked. The fixture replaces the download with a lookup in `lists` by host name
 * and notes each address in `asked`. A test issues and revokes certificates, publishes lists, has
 * the store update itself and then queries it; without that update the store doesn't see a change.
 * The refresh interval is tested at the end, without the fixture.
 */
#include "runtime/clock.h"
#include "support/test_ca.h"
#include "transport/trust/certificates.h"
#include "transport/trust/revocation_store.h"

#include <QThread>

#include <gtest/gtest.h>

#include <map>

namespace {

// Twenty bytes, far more than 64 bits, so isSerialRevoked() can't find it by number. The leading
// 7F keeps the top bit clear, and DER needs no extra zero byte.
const QString kWideSerial = "7F00112233445566778899AABBCCDDEEFF001122";

// Two CAs; what each of them publishes is in the fixture's hands.
class RevocationStore : public testing::Test {
protected:
    // One TestCa serves the whole suite, so certificates and revocations of one test are still
    // there in the next. The tests therefore use different serial numbers.
    static void SetUpTestSuite()
    {
        s_ca = std::make_unique<TestCa>();
        s_ca->run({"ca", "first", "--crl-url", "http://first/list"});
        s_ca->run({"ca", "second", "--crl-url", "http://second/list"});
    }
    static void TearDownTestSuite() { s_ca.reset(); }

    RevocationStore()
    {
        for (const QString name : {"first", "second"})
            publish(name, ca.read(name + ".crl"));
        setCrlDownload([this](const QUrl& address) {
            asked.append(address.toString());
            const auto found = lists.find(address.host());
            return found == lists.end() ? CrlAnswer{{}, "not there"} : CrlAnswer{found->second, {}};
        });
        replaceCaForClients({ca.certificate("first"), ca.certificate("second")});
    }
    // The download function refers to this fixture and must not outlive it.
    ~RevocationStore() override { setCrlDownload({}); }

    void publish(const QString& host, const QByteArray& list) { lists[host] = list; }
    // Changes only what the CA publishes; the store learns of it with its next update.
    void revoke(const QString& name, const QString& by)
    {
        ca.run({"revoke", name});
        publish(by, ca.read(by + ".crl"));
    }
    QSslCertificate issue(const QString& name, const QString& by, const QString& serial)
    {
        ca.run({"issue", name, "--ca", by, "--serial", serial});
        return ca.certificate(name);
    }

    TestCa& ca = *s_ca;
    std::map<QString, QByteArray> lists;
    QStringList asked;

private:
    static inline std::unique_ptr<TestCa> s_ca;
};

TEST_F(RevocationStore, FindsRevokedCertificatesOfEveryCa)
{
    const QSslCertificate good = issue("good", "first", "1000");
    const QSslCertificate shortSerial = issue("short", "first", "2000");
    const QSslCertificate twin = issue("twin", "second", "2000");
    const QSslCertificate wide = issue("wide", "second", kWideSerial);
    revoke("short", "first");
    revoke("wide", "second");
    ASSERT_TRUE(updateRevokedSerialNumbersAndCheckCA());

    EXPECT_TRUE(isCertificateRevoked(shortSerial));
    // The serial numbers given to issue() are hexadecimal, so "2000" is 0x2000 here.
    EXPECT_TRUE(isSerialRevoked(0x2000));
    EXPECT_TRUE(isCertificateRevoked(wide));
    EXPECT_FALSE(isSerialRevoked(0)); // the short form of every wide serial number
    EXPECT_FALSE(isCertificateRevoked(good));
    EXPECT_FALSE(isCertificateRevoked(twin)); // another CA's certificate with a revoked number
    EXPECT_FALSE(isCertificateRevoked(QSslCertificate()));
    // One from each CA. The exact number requires that no earlier test has revoked anything with
    // the shared TestCa.
    EXPECT_EQ(revokedSerialCount(), 2);
}

TEST_F(RevocationStore, TakesTheNewListsWhileOneFails)
{
    const QSslCertificate device = issue("device", "first", "3000");
    const QSslCertificate other = issue("other", "second", "3001");
    revoke("other", "second");
    ASSERT_TRUE(updateRevokedSerialNumbersAndCheckCA());

    // Starts as true, so the check below proves that the update resets it: a failed download is
    // not a bad signature.
    bool signatureFailed = true;
    lists.erase("second");
    EXPECT_FALSE(updateRevokedSerialNumbersAndCheckCA(&signatureFailed));
    EXPECT_FALSE(signatureFailed);
    EXPECT_FALSE(isCertificateRevoked(device));
    revoke("device", "first");
    // First something that is no list, then a genuine list signed by the wrong CA. Both count as
    // signature failures, yet the new list of "first" is taken, and "second" keeps the last good
    // one.
    for (const QByteArray& broken : {QByteArray("no list"), lists["first"]}) {
        publish("second", broken);
        EXPECT_FALSE(updateRevokedSerialNumbersAndCheckCA(&signatureFailed));
        EXPECT_TRUE(signatureFailed);
        EXPECT_TRUE(isCertificateRevoked(device));
        EXPECT_TRUE(isCertificateRevoked(other));
    }

    // The renewed certificate of a CA has no list yet.
    ca.run({"ca", "third"});
    replaceCaForClients({ca.certificate("first"), ca.certificate("third")});
    EXPECT_FALSE(updateRevokedSerialNumbersAndCheckCA());
    // "second" is no longer among the CAs, but its list stays as long as an update is incomplete.
    // The successful update below drops it.
    EXPECT_TRUE(isCertificateRevoked(other));
    EXPECT_LE(crlRefreshInterval(), 990'000);
    replaceCaForClients({ca.certificate("first")});
    EXPECT_TRUE(updateRevokedSerialNumbersAndCheckCA());
    EXPECT_FALSE(isCertificateRevoked(other));
}

TEST_F(RevocationStore, KeepsTheNewerList)
{
    const QSslCertificate device = issue("device", "first", "4000");
    const QByteArray older = lists["first"];
    revoke("device", "first");
    ASSERT_TRUE(updateRevokedSerialNumbersAndCheckCA());
    publish("first", older);
    // Offering an older list is no failure; the store just keeps the one it has.
    EXPECT_TRUE(updateRevokedSerialNumbersAndCheckCA());
    EXPECT_TRUE(isCertificateRevoked(device));

    setCurrentTimeOverride(currentTime() - 86400); // then a clock that was ahead has written it
    EXPECT_TRUE(updateRevokedSerialNumbersAndCheckCA());
    setCurrentTimeOverride(0);
    EXPECT_FALSE(isCertificateRevoked(device));
}

TEST_F(RevocationStore, PicksTheListOfTheCaFromASharedAddress)
{
    const QSslCertificate device = issue("device", "second", "5000");
    revoke("device", "second");
    // Both addresses return the two lists joined, and each CA has to find its own. validCrlsPem()
    // then holds each list once, not four in all.
    const QByteArray both = lists["first"] + lists["second"];
    publish("first", both);
    publish("second", both);
    EXPECT_TRUE(updateRevokedSerialNumbersAndCheckCA());
    EXPECT_TRUE(isCertificateRevoked(device));
    EXPECT_EQ(validCrlsPem(), both);
}

TEST_F(RevocationStore, AnOutdatedListCountsButIsNotHandedOn)
{
    const QSslCertificate device = issue("device", "first", "6000");
    ca.run({"revoke", "device"});
    // Makes the list again with a lifetime of one second, so the test can see it run out while the
    // store holds it.
    ca.run({"crl", "first", "--seconds", "1"});
    publish("first", ca.read("first.crl"));
    ASSERT_TRUE(updateRevokedSerialNumbersAndCheckCA());
    // Two lists are valid at first; the count falls to one when that of "first" expires.
    while (validCrlsPem().count("BEGIN") > 1)
        QThread::msleep(50);
    EXPECT_EQ(validCrlsPem(), ca.read("second.crl"));
    EXPECT_EQ(outdatedRevocationLists(), QStringList("first"));
    EXPECT_TRUE(isCertificateRevoked(device));
}

TEST_F(RevocationStore, AsksTheAuthServiceForACaThatNamesOnlyLocalhost)
{
    // Created without --crl-url, unlike the CAs of the fixture.
    ca.run({"ca", "nameless"});
    publish("", ca.read("nameless.crl"));
    replaceCaForClients({ca.certificate("nameless")});
    EXPECT_TRUE(updateRevokedSerialNumbersAndCheckCA());
    publish("", ca.read("ca_for_clients.crl")); // its certificate says https://localhost/...
    updateCaForClientsIfChanged({ca.certificate("ca_for_clients")});
    // One download for each CA that was new to the store; handing over the same CA again must not
    // add a third.
    EXPECT_EQ(asked, QStringList({"", ""}));
    updateCaForClientsIfChanged({ca.certificate("ca_for_clients")});
    EXPECT_EQ(asked.size(), 2); // nothing new
}

// The interval is the time to the next update minus an hour, at least 15 minutes and at most 480
// hours, plus a varying part. Ten hours give 9 hours and up to 54 minutes more, which still ends
// before the list does; 75 minutes give exactly the minimum of 900000 ms. The largest bound, 481
// hours, is 1731600000 ms and fits an int.
TEST(CrlRefreshInterval, LeavesAnHourBeforeTheNextUpdate)
{
    constexpr int kMinute = 60 * 1000;
    constexpr int kHour = 60 * kMinute;
    const QDateTime now = QDateTime::currentDateTimeUtc();
    const struct {
        const char* what;
        QDateTime nextUpdate;
        int from, to;
    } cases[] = {
        {"unknown", {}, 900000, 990000},
        {"past", now.addDays(-1), 900000, 990000},
        {"near", now.addSecs(75 * 60), 900000, 990000},
        {"in 2 hours", now.addSecs(2 * 3600), kHour, kHour + 6 * kMinute},
        {"in 10 hours", now.addSecs(10 * 3600), 9 * kHour, 9 * kHour + 54 * kMinute},
        {"in a year", now.addDays(365), 480 * kHour, 481 * kHour},
    };
    for (const auto& [what, nextUpdate, from, to] : cases) {
        // The result varies from call to call, so a single one would say little about the bounds.
        for (int i = 0; i < 100; ++i) {
            const int interval = crlRefreshInterval(nextUpdate, now);
            EXPECT_GE(interval, from) << what;
            EXPECT_LE(interval, to) << what;
        }
    }
}

} // namespace
