/*
 * Enrols a device by repeating rounds of check and enrolment until a certificate is installed or
 * the time is up. DeviceSecurity replaces the hooks of Security: when the check asks for a signing
 * request, it only sets a flag, and runRound then sends the request and handles the reply itself.
 * The trust store and the two services are set up before the first round, because enrolment goes
 * through the shared LinuxEnrollmentClient. The exit code is 0 on success, 1 on failure and 2 for
 * a wrong command line.
 */
#include "certificate_commands.h"

#include "agent/enrolment/security.h"
#include "inventory/ZTIClient.h"
#include "peers/trust_store.h"
#include "rest/clients.h"
#include "rest/django_service.h"
#include "runtime/host/machine.h"
#include "runtime/log.h"
#include "startup/process_startup.h"

#include <QCommandLineParser>
#include <QDeadlineTimer>
#include <QDir>
#include <QEventLoop>
#include <QTimer>

#include <cstdio>

namespace {

constexpr char kDescription[] =
    R"(Gets this device a certificate, or renews the one it has, as the files in FOLDER demand.

Ends with 0 once a certificate is installed. Requests can then be sent with
  --identity FOLDER/device --ca FOLDER/ca_for_clients.crt)";

constexpr int kRetryMs = 1000;

// Works in rounds, each with one check and one enrolment at most.
class DeviceSecurity : public Security {
public:
    DeviceSecurity(const QString& folder, const QString& commonName)
        : Security(folder, "device.key", "device.crt"), m_commonName(commonName)
    {}

    // Whether a certificate is installed.
    bool runRound()
    {
        // Handling the last round's reply may have left the flag set, which would bring about an
        // enrolment that this check didn't ask for.
        m_needsEnrolment = false;
        const bool isGood = checkCertificate();
        // Reads the flag and clears it in one step, so that the test after the reply sees only
        // what the reply caused.
        if (!std::exchange(m_needsEnrolment, false))
            return isGood;
        ZTIClient machine;
        machine.setDeviceId(m_commonName);
        logMessage(kLogInfo, "Enrolling as %1.", m_commonName);
        const QVariantMap request = createCertificateSigningRequest(machine);
        // The reply has to be handled before the flag is read. If handling it asks for yet another
        // request, the round counts as failed and the next one takes that up.
        return onEnrollmentReply(LinuxEnrollmentClient::instance().enrol(request)) &&
               !m_needsEnrolment;
    }

private:
    bool sendCertificateSigningRequest() override
    {
        // Nothing is sent from inside the check; runRound does that once checkCertificate has
        // returned.
        m_needsEnrolment = true;
        return true;
    }
    QString machineCommonName() override { return m_commonName; }
    // The next round comes anyway.
    bool checkHook() override { return true; }
    void checkFallbackHook() override {}
    void scheduleRetry() override {}

    const QString m_commonName;
    bool m_needsEnrolment = false;
};

} // namespace

int enrolCommand(const QStringList& arguments)
{
    QCommandLineParser parser;
    parser.setApplicationDescription(kDescription);
    parser.addHelpOption();
    parser.addOptions({
        {"web", "The web application.", "host:port", "localhost:20443"},
        {"trust", "CAs to trust for it, beside those of the system.", "folder"},
        {"name", "The certificate's common name; this machine's fingerprint by default.", "name"},
        {"timeout", "How long to try again.", "seconds", "60"},
        {"verbose", "Show the whole log."},
    });
    parser.addPositionalArgument("folder", "Where key and certificates are kept.", "enrol FOLDER");
    // Ends the program by itself on --help or an unknown option. The first argument, the command's
    // name, is skipped like a program's name.
    parser.process(arguments);
    if (parser.positionalArguments().size() != 1)
        parser.showHelp(2);
    initMetaTypesAndNetworkLayer(true);
    setupLogging({}, parser.isSet("verbose") ? kLogTrace : kLogInfo, true, "DEV");

    const QString folder = parser.positionalArguments().first();
    // A folder that already exists counts as success, so a device can be run again on its old
    // files.
    if (!QDir().mkpath(folder)) {
        std::fprintf(stderr, "The folder %s can't be made.\n", qUtf8Printable(folder));
        return 1;
    }
    // Declared outside the condition so that the store lives through all rounds.
    std::optional<SSLCertificateTrustStore> trustStore;
    if (parser.isSet("trust"))
        trustStore.emplace(nullptr, parser.value("trust"));
    const QUrl web("https://" + parser.value("web"));
    // The port here is used when --web names only a host.
    ZT::DjangoService::instance().configure(web.host(), web.port(20443), {}, false);
    // By itself it follows changes only, and the usual address is none.
    LinuxEnrollmentClient::instance().configure(ZT::DjangoService::instance().serverData(), false);

    DeviceSecurity security(folder,
                            parser.isSet("name") ? parser.value("name") : machineFingerprint());
    // Tested only after a failed round, so even a timeout of 0 gives one full attempt.
    const QDeadlineTimer deadline(std::chrono::seconds(parser.value("timeout").toInt()));
    while (!security.runRound()) {
        if (deadline.hasExpired()) {
            std::fputs("No certificate is installed.\n", stderr);
            return 1;
        }
        // An event loop instead of a sleep lets timers and network events of this thread go on
        // during the pause.
        QEventLoop pause;
        QTimer::singleShot(kRetryMs, &pause, &QEventLoop::quit);
        pause.exec();
    }
    // Relies on the successful round having set the identity, whose chain begins with the device's
    // own certificate.
    const QSslCertificate installed = serverIdentity()->chain.first();
    std::puts(qUtf8Printable(fillText("Installed: %1, serial %2, valid until %3",
                                      installed.subjectDisplayName(), installed.serialNumber(),
                                      installed.expiryDate().toString(Qt::ISODate))));
    return 0;
}
