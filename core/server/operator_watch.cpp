/*
 * Looks every five seconds, on a timer of the caller's parent object, at two things an operator
 * has to know about. WebApplicationWatch follows whether both clients of the web application get
 * answers and logs a long absence once. CertificateWatch notices when the server's own certificate
 * changes, checks expiry dates then and once a minute, and after a replacement has pool threads
 * ask the web application which certificate it shows. The state between looks lives in the two
 * watch objects, and in the texts already logged.
 */
#include "server/operator_watch.h"

#include "rest/django_service.h"
#include "rest/inventory_client.h"
#include "runtime/log.h"
#include "runtime/metrics.h"
#include "runtime/paths.h"
#include "transport/trust/server_identity.h"

#include <QDeadlineTimer>
#include <QFileInfo>
#include <QSslSocket>
#include <QThreadPool>
#include <QTimer>

#include <map>
#include <set>

namespace {

constexpr std::chrono::seconds kPeriod{5};
// 12 looks of 5 seconds: the dates are checked once a minute.
constexpr int kLooksADateCheck = 12;
constexpr std::chrono::minutes kLongAway{1};
constexpr int kWarningDays = 30;
constexpr int kAnswerMs = 10'000;

void lookAtDates()
{
    static auto* const told = new std::map<QString, QString>; // the last text for each file
    for (const QString& path :
         {serverCertificatePath(), natsServerCertificatePath(),
          certificatesPath() + QStringLiteral("/nats_bus.crt"), caForClientsCertificatePath()}) {
        // One that has come without its key isn't in use, however long it is good for.
        const QList<QSslCertificate> chain = path == serverCertificatePath()
                                                 ? serverIdentity()->chain
                                                 : QSslCertificate::fromPath(path);
        if (chain.isEmpty())
            continue; // whoever needs it complains
        // A chain is good only as long as its shortest-lived certificate, which may be an
        // intermediate and not the first.
        const QSslCertificate& first =
            *std::ranges::min_element(chain, {}, &QSslCertificate::expiryDate);
        // Keeps the fraction, and becomes negative after the expiry.
        const double days =
            double(QDateTime::currentDateTimeUtc().secsTo(first.expiryDate())) / (24 * 60 * 60);
        // Set before the threshold is tested, so the metric also covers certificates that are good
        // for long.
        Monitoring::Gauge("certificate_days_left",
                          "days until one of the server's certificates expires",
                          {{"file", QFileInfo(path).fileName().toStdString()}})
            .set(days);
        if (days >= kWarningDays)
            continue;
        const QString text =
            fillText(days < 0 ? "The certificate %1 expired %2 days ago, on %3"
                              : "The certificate %1 expires in %2 days, on %3",
                     path, qint64(std::abs(days)), first.expiryDate().toString(Qt::ISODate));
        // The exchange stores the new text and returns the old. The text contains whole days, so
        // although this runs every minute it changes, and is logged, about once a day.
        if (std::exchange((*told)[path], text) != text)
            logMessage(kLogWarn, text);
    }
}

// Waits for the answer.
void compareCertificate(const QString& host, int port, const QSslCertificate& own)
{
    QSslSocket socket;
    socket.setSslConfiguration(RestClient::tlsConfiguration());
    socket.setPeerVerifyMode(QSslSocket::VerifyPeer);
    QSslCertificate shown; // stays null for one that is trusted without ours
    // Emitted only if the verification finds errors. Nothing here ignores them, so the handshake
    // then fails, but the certificate has been noted by that time.
    QObject::connect(&socket, &QSslSocket::sslErrors, &socket,
                     [&] { shown = socket.peerCertificate(); });
    socket.connectToHostEncrypted(host, quint16(port));
    socket.waitForEncrypted(kAnswerMs);
    // Stays silent if the host can't be reached: no certificate was seen, so nothing can be said
    // about it.
    if (!shown.isNull() && shown != own)
        logMessage(kLogWarn,
                   "The web application at %1:%2 is only trusted for showing the server's own "
                   "certificate, and doesn't show the new one: have it load %3, or it can't be "
                   "reached any more",
                   host, port, serverCertificatePath());
}

void askWebApplication(const QSslCertificate& own)
{
    // Being a set, it asks just once when both clients use the same host and port.
    std::set<std::pair<QString, int>> addresses;
    for (const RestClient* client : std::initializer_list<const RestClient*>{
             &ZT::DjangoService::instance(), &InventoryClient::instance()})
        addresses.emplace(client->host(), client->port());
    for (const auto& [host, port] : addresses)
        QThreadPool::globalInstance()->start(
            [=, host = host, port = port] { compareCertificate(host, port, own); });
}

class WebApplicationWatch {
public:
    void look()
    {
        // It may lie at two addresses: consoles log on at the one, devices need the other.
        const InventoryClient& inventory = InventoryClient::instance();
        const ZT::DjangoService& logons = ZT::DjangoService::instance();
        const bool hasInventory = inventory.isOnline();
        const bool isOnline = hasInventory && !logons.isAway();
        static Monitoring::Gauge gauge("web_application_is_online",
                                       "indicator showing if the web application answers");
        gauge.set(isOnline);
        if (isOnline) {
            // Each good look starts the minute anew, so it runs out only after a minute without
            // one. Clearing the flag lets the next absence be logged again.
            m_longAway.setRemainingTime(kLongAway);
            m_isTold = false;
        } else if (m_longAway.hasExpired() && !std::exchange(m_isTold, true)) {
            // If the inventory answers, it must be the logons that are away. If both are, the
            // inventory is named, as its absence has the wider effect.
            const RestClient& away =
                hasInventory ? static_cast<const RestClient&>(logons) : inventory;
            logMessage(kLogFatal,
                       "The web application at %1:%2 has been away, or has refused us, for a "
                       "minute: no console can log on%3",
                       away.host(), away.port(),
                       hasInventory ? ""
                                    : ", and after a start no device is served until it answers");
        }
    }

private:
    // Runs from construction, so the web application has a minute to appear after a start too.
    QDeadlineTimer m_longAway{kLongAway};
    bool m_isTold = false;
};

class CertificateWatch {
public:
    void look()
    {
        // value(0) gives a null certificate for an empty chain, so a missing identity needs no
        // case of its own.
        const QSslCertificate old = std::exchange(m_own, serverIdentity()->chain.value(0));
        // The first look finds a change from null as soon as there is a certificate, so the dates
        // are checked at once and not after a minute.
        if (m_own != old || ++m_looks % kLooksADateCheck == 0)
            lookAtDates();
        // A null `old` means the first one was loaded, not that one was replaced.
        if (m_own != old && !old.isNull())
            askWebApplication(m_own);
    }

private:
    QSslCertificate m_own;
    int m_looks = 0;
};

} // namespace

void watchForOperator(QObject* parent)
{
    auto* const timer = new QTimer(parent);
    QObject::connect(
        timer, &QTimer::timeout, parent,
        [application = WebApplicationWatch(), certificates = CertificateWatch()]() mutable {
            application.look();
            certificates.look();
        });
    timer->start(kPeriod);
}
