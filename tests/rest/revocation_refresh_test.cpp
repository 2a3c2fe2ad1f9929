#include "rest/django_service.h"
#include "rest/revocation_refresh.h"
#include "support/companion.h"
#include "support/test_ca.h"
#include "support/wait_for.h"

#include <gtest/gtest.h>

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using namespace std::chrono_literals;

namespace {

TEST(RevocationRefresh, RecoversWhenTheServiceWasDownAtTheStart)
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
    companion.stop();
    refresh.setCaForClients({ca.certificate("ca_for_clients")});
    ASSERT_TRUE(waitFor([&] { return results.size() >= 2; }));
    EXPECT_FALSE(results.contains(true));
    EXPECT_FALSE(hasRevocationLists());
    companion.start();
    ASSERT_TRUE(waitFor([&] { return hasRevocationLists(); }));

    EXPECT_FALSE(isCertificateRevoked(ca.certificate("device")));
    ca.run({"revoke", "device"});
    refresh.refresh();
    EXPECT_TRUE(waitFor([&] { return isCertificateRevoked(ca.certificate("device")); }));
    const QJsonObject request = companion.requests("GET crl/ca_for_clients.crl").value(0);
    EXPECT_FALSE(request["headers"].toObject().contains("Authorization"));
}

} // namespace
