#include "adminserver/request_table.h"
#include "transport/ssl_socket.h"

#include <gtest/gtest.h>

using namespace gpb_server;

TEST(RequestChecks, LetASessionDoWhatItsKeysSay)
{
    const char* const modify = "ztauth.clients.modify";
    const char* const track = "ztauth.clients.turn_tracking_on_off";
    const char* const preferences = "ztauth.general.change_preferences";
    const char* const enrolment = "ztauth.clients.manage_automatic_enrollment";
    constexpr quint64 kTracked = 0, kArchived = 1, kMissing = 2; // as stored
    const struct {
        AdminRequestType code;
        quint64 field;
        QSet<QString> keys;
        bool isImagingUser;
        bool isPermitted;
    } cases[] = {
        {ZTS_GET_ALL_USERS_AND_GROUPS, 0, {}, false, true},
        {ZTS_ADMIN_SET_PREFERENCES, 0, {}, false, false},
        {ZTS_ADMIN_SET_PREFERENCES, 0, {preferences}, false, true},
        {ZTS_ADMIN_SET_PREFERENCES, 0, {enrolment}, false, true},
        {ZTS_ADMIN_SCHEDULE_LDAP_EXTRACT, 0, {enrolment}, false, false},
        {ZTS_UCG_BATCH_CHANGE_STATE, kArchived, {modify}, false, true},
        {ZTS_UCG_BATCH_CHANGE_STATE, kTracked, {modify}, false, false},
        {ZTS_UCG_BATCH_CHANGE_STATE, kMissing, {modify}, false, false},
        {ZTS_UCG_BATCH_CHANGE_STATE, kTracked, {modify, track}, false, true},
        {ZTS_UCG_BATCH_CHANGE_STATE, kArchived, {track}, false, false},
        {ZTS_SEND_FILEFORK_DATA, 0, {}, false, false},
        {ZTS_ADMIN_GET_PREFERENCES, 0, {}, true, true},
        {ZTS_ADMIN_SET_PREFERENCES, 0, {preferences}, true, false},
        {ZTS_SET_FILESET_PROPERTIES, 0, {}, true, true},
    };
    ZT::SslSocket socket(ZT::SslSocketMode::Usual, false, true);
    for (const auto& c : cases) {
        ZT::AdminRequestData request(&socket);
        request.request.set_requesttype(c.code);
        request.request.set_datafield1(c.field);
        request.session.permissions = c.keys;
        request.session.imagingUser = c.isImagingUser;
        EXPECT_EQ(request.isRequestPermitted(), c.isPermitted)
            << request.codeName().toStdString() << " " << c.field << " "
            << QStringList(c.keys.values()).join(' ').toStdString();
    }
}

TEST(RequestChecks, KnowEveryCodeOfTheProtocol)
{
    for (int code = AdminRequestType_MIN; code <= AdminRequestType_MAX; ++code) {
        if (AdminRequestType_IsValid(code)) {
            EXPECT_EQ(adminRequestKind(AdminRequestType(code)).code, code);
        }
    }
}

// These only name change packets, or are the web application's to answer.
TEST(RequestChecks, LeaveOnlyKnownCodesWithoutAHandler)
{
    QList<int> unserved;
    for (int code = AdminRequestType_MIN; code <= AdminRequestType_MAX; ++code) {
        if (AdminRequestType_IsValid(code) && !adminRequestKind(AdminRequestType(code)).handler)
            unserved += code;
    }
    EXPECT_EQ(unserved, (QList<int>{0,  15, 22, 24, 28, 29,  50,  51,  52,  56,
                                    58, 61, 63, 64, 68, 107, 116, 120, 121, 122}));
}
