#include "adminserver/follow_ups.h"

#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "support/companion.h"
#include "support/test_ca.h"
#include "support/wait_for.h"

#include <gtest/gtest.h>

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

namespace {

class FollowUps : public testing::Test {
protected:
    FollowUps()
    {
        QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
        tls.setCaCertificates({ca.certificate("ca_for_clients")});
        QSslConfiguration::setDefaultConfiguration(tls);
        ZT::DjangoService::instance().configure("localhost", companion.port(), "token", false);
        InventoryClient::instance().configure("localhost", companion.port(), "token", false);
    }

    void addImagingServer(const char* uuid, const char* administrator)
    {
        gpb_server::DjangoServerData& server = *imagingServers.add_items();
        server.set_host("localhost");
        server.set_server_ssl_port(companion.port());
        server.set_uuid(uuid);
        server.set_user_data(administrator);
    }
    // Sorted: requests to different servers may overtake each other.
    QStringList bodies(const QString& request) const
    {
        QStringList bodies;
        for (const QJsonObject& received : companion.requests(request))
            bodies += received["body"].toString();
        bodies.sort();
        return bodies;
    }

    TestCa ca;
    Companion companion{ca.folder()};
    gpb_server::DjangoServerDataList imagingServers;
};

TEST_F(FollowUps, LetImagingAdministratorsLogOn)
{
    addImagingServer("1", "anna:old");
    addImagingServer("2", "anna:new");
    addImagingServer("3", "bert:b:more");
    addImagingServer("4", "password"); // without a name
    addImagingServer("5", "carl:");
    addImagingServer("6", "");
    collectImagingUsers(imagingServers);

    ASSERT_TRUE(waitFor([&] { return companion.requests("POST *").size() == 4; }));
    EXPECT_EQ(bodies("POST imaging/*"),
              QStringList({R"({"pwd":"b:more","user":"bert"})", R"({"pwd":"new","user":"anna"})",
                           R"({"pwd":"old","user":"anna"})"}));
    EXPECT_EQ(
        bodies("POST auth/api/v1/imaging_users"),
        QStringList{
            R"([{"full_name":"anna","imaging_user":true,"password":"new","username":"anna"},)"
            R"({"full_name":"bert","imaging_user":true,"password":"b:more","username":"bert"}])"});
}

TEST_F(FollowUps, HaveTheDirectoryRead)
{
    scheduleCustomFieldLdapExtract("a change");
    ASSERT_TRUE(waitFor([&] { return !companion.requests("POST *").isEmpty(); }));
    EXPECT_EQ(bodies("POST inv/api/v1/custom_field/schedule_ldap_extract/"),
              QStringList{R"({"fast_execution":true})"});
}

} // namespace
