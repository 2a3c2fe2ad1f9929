/*
 * Leads a RevocationRefresh through an absent server, a missing list and a clock that jumps by a
 * year, and checks that it recovers without being started anew. setCaForClients() names the CAs
 * whose lists are fetched, finished() reports each round, and the lists that were obtained are
 * seen through hasRevocationLists() and isCertificateRevoked().
 */
#include "rest/django_service.h"
#include "rest/revocation_refresh.h"
#include "runtime/clock.h"
#include "support/companion.h"
#include "support/test_ca.h"
#include "support/wait_for.h"

#include <QScopeGuard>

#include <gtest/gtest.h>

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using namespace std::chrono_literals;

namespace {

TEST(RevocationRefresh, RecoversByItself)
{
    TestCa ca;
    Companion companion(ca.folder());
    QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
    tls.setCaCertificates({ca.certificate("ca_for_clients")});
    QSslConfiguration::setDefaultConfiguration(tls);
    ZT::DjangoService::instance().configure("localhost", companion.port(), "token", false);
    installCrlDownload();

    QList<bool> results;
    RevocationRefresh refresh(100ms);
    QObject::connect(&refresh, &RevocationRefresh::finished,
                     [&](bool success) { results.append(success); });
    // One CA names no address but "localhost", the other one its own.
    ca.run({"ca", "other", "--crl-url",
            QString("https://127.0.0.1:%1/crl/other.crl").arg(companion.port())});
    companion.change("GET crl/other.crl", {{"file", "other.crl"}});
    companion.stop();
    refresh.setCaForClients({ca.certificate("ca_for_clients"), ca.certificate("other")});
    // Two results after a single setCaForClients() show that a failed round is followed by
    // another.
    ASSERT_TRUE(waitFor([&] { return results.size() >= 2; }));
    EXPECT_FALSE(results.contains(true));
    EXPECT_FALSE(hasRevocationLists());
    companion.start();
    ASSERT_TRUE(waitFor([&] { return hasRevocationLists(); }));

    ca.run({"revoke", "device"});
    companion.change("GET crl/other.crl", {{"status", 503}});
    refresh.refresh();
    // A CA without a new list keeps its last one, and the others' new ones count.
    EXPECT_TRUE(waitFor([&] { return isCertificateRevoked(ca.certificate("device")); }));
    // Both CAs still have a list: the new one of the first and the earlier one of the other.
    EXPECT_EQ(validCrlsPem().count("BEGIN"), 2);
    results.clear();
    companion.change("GET crl/other.crl", {{"file", "other.crl"}});
    // Nothing calls refresh() here; the successful round has to follow by itself once the list is
    // back.
    EXPECT_TRUE(waitFor([&] { return results.contains(true); }));

    // The machine has slept for a year, or its clock was that wrong.
    results.clear();
    setCurrentTimeOverride(QDateTime::currentDateTimeUtc().addYears(1).toSecsSinceEpoch());
    // The override holds for the whole process, and 0 lifts it. The guard does so however the test
    // ends.
    const auto resetClock = qScopeGuard([] { setCurrentTimeOverride(0); });
    EXPECT_TRUE(waitFor([&] { return !results.empty(); }));

    const QJsonObject request = companion.requests("GET crl/ca_for_clients.crl").value(0);
    // The lists are fetched without the token, although DjangoService was configured with one.
    EXPECT_FALSE(request["headers"].toObject().contains("Authorization"));
}

} // namespace
