/*
 * Runs two startup steps inside the test program and checks what they leave in process-wide state:
 * the log limits taken from the environment, then the default TLS configuration and the conversion
 * of id lists to variants.
 */
#include "startup/process_startup.h"

#include "runtime/ids.h"
#include "runtime/log.h"

#include <QSslConfiguration>
#include <QVariant>

#include <gtest/gtest.h>

TEST(ProcessStartup, OnlyPossibleLogLimitsAreTaken)
{
    const struct {
        const char* size;
        const char* count;
        qint64 expectedSize;
        int expectedCount;
    } cases[] = {
        {"10 MB", "many", 52428800, 10},    {"", "", 52428800, 10},
        {"0", "-1", 52428800, 10},          {"1", "4294967299", 1, 10}, // 3 when cut to 32 bits
        {"5000000000", "3", 5000000000, 3},
    };
    // Limits carry over from row to row, so the rows that expect both defaults stand before those
    // that change them.
    for (const auto& [size, count, expectedSize, expectedCount] : cases) {
        qputenv("MAX_LOG_FILE_SIZE", size);
        qputenv("MAX_NUM_LOG_FILES", count);
        applyLogLimitsFromEnvironment();
        EXPECT_EQ(maxLogFileSize(), expectedSize) << size;
        EXPECT_EQ(maxLogFileCount(), expectedCount) << count;
    }
}

TEST(ProcessStartup, OutgoingConnectionsVerifyAndIdsBecomeVariants)
{
    initMetaTypesAndNetworkLayer(false);
    EXPECT_EQ(QSslConfiguration::defaultConfiguration().peerVerifyMode(),
              QSslSocket::AutoVerifyPeer);
    // 5 stays a number, while 0 becomes an empty QVariant.
    const QVariant ids = QVariant::fromValue(QList<ucgid_t>{5, 0});
    EXPECT_EQ(ids.value<QVariantList>(), QVariantList({qulonglong(5), QVariant()}));
}
