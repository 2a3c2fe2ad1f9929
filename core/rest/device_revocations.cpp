/*
 * Keeps the judgement of device certificates current. A file watcher passes the CA certificates to
 * a RevocationRefresh, which also refreshes on each message under the CRL subject and each time
 * the messaging controller connects. judgeDevices comes first, since waitForRevocationLists needs
 * the object it returns. The wait then runs a local event loop until a refresh has finished or ten
 * seconds are over.
 */
#include "rest/device_revocations.h"

#include "messaging/messaging_controller.h"
#include "rest/revocation_refresh.h"
#include "runtime/host/file_watcher.h"
#include "runtime/host/files.h"
#include "runtime/log.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/paths.h"

#include <QEventLoop>
#include <QTimer>

namespace {

constexpr int kLongestWaitForListsMs = 10'000;

} // namespace

RevocationRefresh& judgeDevices(QObject& owner, msg::nats::MessagingController& controller)
{
    installCrlDownload();
    auto* const revocations = new RevocationRefresh(std::chrono::seconds(30), &owner);
    new FileWatcher(&owner, caForClientsCertificatePath(), [revocations] {
        constexpr char kName[] = "updateCAForClientsCertificate";
        bool exists = false;
        const QByteArray pem = readFileContents(caForClientsCertificatePath(), &exists);
        const QList<QSslCertificate> list = QSslCertificate::fromData(pem);
        // A file that is missing or holds no certificate is only logged. The CAs set before stay
        // in use, because setCaForClients is reached only with at least one certificate.
        if (!exists) {
            logMessage(kLogFatal, "[%1] Can't open ca for clients certificate file", kName);
        } else if (list.isEmpty()) {
            logMessage(kLogFatal, "[%1] ca for clients certificate is invalid", kName);
        } else {
            QStringList names;
            for (const QSslCertificate& certificate : list)
                names.append(certificate.subjectInfo(QSslCertificate::CommonName).join(", "));
            logMessage(kLogInfo, "Updated CA for clients certificate (%1)", names.join(" - "));
            revocations->setCaForClients(list);
        }
    });
    msg::nats::subscribe(
        controller, {{}, {}, nats_subjects::kCrlChanged}, revocations,
        [revocations](const msg::Message&) { revocations->refresh(); }, Qt::DirectConnection);
    // Notices got lost while there was no connection.
    QObject::connect(&controller, &msg::nats::MessagingController::connected, revocations,
                     &RevocationRefresh::refresh, Qt::DirectConnection);
    return *revocations;
}

void waitForRevocationLists(RevocationRefresh& revocations)
{
    QEventLoop loop;
    QObject::connect(&revocations, &RevocationRefresh::finished, &loop, &QEventLoop::quit);
    // The loop is the timer's context, so a timer still pending when the function returns can't
    // call into a destroyed loop.
    QTimer::singleShot(kLongestWaitForListsMs, &loop, &QEventLoop::quit);
    // Without CAs, or with lists already there, the loop isn't entered and the caller goes on at
    // once.
    if (!caForClients().isEmpty() && !hasRevocationLists())
        loop.exec();
}
