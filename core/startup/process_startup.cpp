#include "startup/process_startup.h"

#include "inventory/value_types.h"
#include "messaging/message.h"
#include "proto/messages.h"
#include "rest/hash_tagged_json_query.h"
#include "runtime/ids.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "runtime/process/action_dispatcher.h"
#include "runtime/process/process_guard.h"
#include "runtime/version.h"
#include "transport/trust/tls_settings.h"

#include <QCoreApplication>
#include <QMetaType>
#include <QNetworkProxyFactory>
#include <QSslConfiguration>
#include <QThread>

#include <openssl/crypto.h>

namespace {

QVariantList toVariants(const QList<ucgid_t>& ids)
{
    QVariantList variants;
    variants.reserve(ids.size());
    for (const ucgid_t id : ids)
        variants.append(id ? QVariant::fromValue(id) : QVariant());
    return variants;
}

void registerSharedTypes()
{
    qRegisterMetaType<QList<ucgid_t>>();
    QMetaType::registerConverter<QList<ucgid_t>, QVariantList>(toVariants);
    qRegisterMetaType<HashTaggedJsonQuery>();
    qRegisterMetaType<UniqueJsonQueries>("UniqueJsonQueries");
    registerInventoryValueTypes();
    qRegisterMetaType<Action>("Action");
    qRegisterMetaType<msg::Message>();
    qRegisterMetaType<QByteArray>("msg::Subject");
    qRegisterMetaType<ucgid_t>("ucgid_t");
}

// The environment's value, or the limit as it is when the value is no number.
qint64 limitFromEnvironment(const char* name, qint64 current)
{
    if (!qEnvironmentVariableIsSet(name))
        return current;
    bool isNumber = false;
    const qint64 value = qgetenv(name).toLongLong(&isNumber);
    if (isNumber)
        return value;
    logMessage(kLogWarn, "%1 is no number, keeping %2", name, current);
    return current;
}

} // namespace

void startProgram(const QString& name)
{
    QCoreApplication::setOrganizationName(QStringLiteral("zephtor"));
    QCoreApplication::setApplicationName(name);
    QThread::currentThread()->setObjectName(QStringLiteral("main"));
    setUmask(022); // whoever starts us may have a mask of 0
    initMetaTypesAndNetworkLayer(true);
}

void initMetaTypesAndNetworkLayer(bool installMessageHandler)
{
    // Before its first use: threads of the message bus library may still read with it while the
    // process exits, and would crash once it had cleaned up.
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    // Keeps the DNS-SD library from greeting on standard error. Here no other thread runs yet.
    qputenv("AVAHI_COMPAT_NOWARN", "1");
    if (installMessageHandler) {
        qInstallMessageHandler(qtMessageHandler);
        logProtobufReports();
    }
    registerSharedTypes();

    QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
    tls.setPeerVerifyMode(QSslSocket::AutoVerifyPeer);
    tls.setSslOption(QSsl::SslOptionDisableEmptyFragments, true);
    tls.setSslOption(QSsl::SslOptionDisableCompression, true);
    const QList<QSslCertificate> trusted = removeBlockedCertificates(tls.caCertificates());
    if (trusted.size() != tls.caCertificates().size())
        tls.setCaCertificates(trusted);
    QSslConfiguration::setDefaultConfiguration(tls);
    QNetworkProxyFactory::setUseSystemConfiguration(false);
}

void logLaunch()
{
    checkLogLevelFile();
    const QString program = QCoreApplication::applicationName();
    logMessage(kLogInfo, "%1 is launching. Version %2", program,
               versionToString(currentVersionInfo(), 4));
    logMessage(kLogInfo, "%1 log level is: %2 (change this by writing a number to %3)", program,
               logLevel(), serverPaths().logLevelFile);
}

void logPlatformBanner()
{
    const OperatingSystemInfo& system = operatingSystemInfo();
    logMessage(kLogInfo, "Running on %1 %2.%3.%4 (%5)", system.name, system.major, system.minor,
               system.patch, "intel");
    logMessage(kLogInfo, "SSL Version: %1", QSslSocket::sslLibraryVersionString());
}

void applyLogLimitsFromEnvironment()
{
    setMaxLogFileSize(limitFromEnvironment("MAX_LOG_FILE_SIZE", maxLogFileSize()));
    logMessage(kLogInfo, "Server is running with max log file size of %1.", maxLogFileSize());
    const qint64 count = limitFromEnvironment("MAX_NUM_LOG_FILES", maxLogFileCount());
    setMaxLogFileCount(count == int(count) ? int(count) : 0);
    logMessage(kLogInfo, "Server is running with max number of log files of %1.",
               maxLogFileCount());
}
