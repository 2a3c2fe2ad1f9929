/*
 * Checks that requests come from devices with a valid certificate and encrypts the answers. A
 * request passes admit(), which limits how much each serial number has at work, then postpone(),
 * which moves the check to a pool thread, if need be after a look-up of the certificate, then
 * verifyRequest(), which decrypts it or verifies its signature and sets its origin. encryptReply()
 * relies on that origin and on the request's headers. The certificates are shared with two
 * subscriptions that add and revoke them while requests are served.
 */
#include "messaging/server_message_security.h"

#include "messaging/encoded_header.h"
#include "messaging/messaging_controller.h"
#include "messaging/nats_handles.h"
#include "runtime/budget.h"
#include "runtime/clock.h"
#include "runtime/db/database_mgr.h"
#include "runtime/errors.h"
#include "runtime/log.h"
#include "runtime/names/nats_subjects.h"
#include "runtime/process/crash_handler.h"
#include "transport/crypto/keys.h"
#include "transport/crypto/payload_cipher.h"
#include "transport/trust/certificates.h"
#include "transport/trust/revocation_store.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QThreadPool>

namespace msg::nats {

using namespace security_headers;

namespace {

// Of what names one sender, truly or not. While there is much to do, whoever has little at work
// goes first, and a whole fleet is served that asks at once. A large request counts as several.
constexpr int kRequestsOfSender = 128;
constexpr int kRequestsOfSenderWhenBusy = 16;
constexpr qint64 kLargeRequest = 8 << 10;
// A sender can thus have 128 / 4 = 32 large requests at work, or 16 / 4 = 4 when there is much to
// do.
constexpr int kWeightOfLarge = 4;
constinit Budget requestsBeforeBusy(512);

// What waits to be verified. Beyond it the bus has to wait.
constinit Budget checksWaiting(16'384);
// Spread over 16,384 waiting checks this is 4096 bytes for each; with larger messages the bytes
// run out first.
constinit Budget bytesToCheck(64 << 20, 4 << 10);

// Kept until the process is gone: it may run when the last handler ends.
QThreadPool& checkers()
{
    static auto* const pool = [] {
        auto* const created = new QThreadPool;
        created->setObjectName(QStringLiteral("message checks"));
        created->setMaxThreadCount(std::max(QThread::idealThreadCount() / 2, 2));
        return created;
    }();
    return *pool;
}

void startCheck(std::function<void()> check)
{
    checkers().start([check = std::move(check)] {
        reportStackOverflowsOfThisThread();
        check();
    });
}

// 0 for a text that is no number, which no certificate has.
qint64 originSerialNumber(const Message& request)
{
    const QByteArray text = request.header(kOriginSerialNumber);
    if (text.isNull())
        throw std::logic_error("NATS message missing serial number");
    return text.toLongLong();
}

constexpr char kExpired[] = "NATS request: the certificate with serial number %1 has expired";

bool hasExpired(const ClientCertificate& certificate)
{
    return certificate.expires < currentTime();
}

void onCertificateAdded(ClientCertificates& certificates, const Message& message)
{
    const QJsonObject notice = QJsonDocument::fromJson(message.data).object();
    // A notice without a usage, or one that is no JSON object, reads as 0 and goes on.
    if (notice["usage"].toInteger() != 0)
        return;
    const X509Ptr certificate = certificateFromPem(notice["pem_data"].toString().toUtf8());
    if (certificate)
        certificates.onAdded(serialNumberToInt64(certificate.get()));
    else
        logMessage(kLogFatal,
                   "Messaging::ServerMessageSecurityHandler: Received new certificate for ucg id "
                   "%1 but failed to read",
                   notice["zephtor_id"].toInteger());
}

void onCertificatesRevoked(ClientCertificates& certificates, const Message& message)
{
    const QJsonObject notice = QJsonDocument::fromJson(message.data).object();
    for (const QJsonValue& serial : notice["serial_numbers"].toArray())
        certificates.onRevoked(serial.toInteger());
}

// Handled at once, on the thread that delivers: the main thread may be waiting for the database.
std::unique_ptr<Subscription> listen(MessagingController& controller, const char* subject,
                                     const std::shared_ptr<ClientCertificates>& certificates,
                                     void (*handle)(ClientCertificates&, const Message&))
{
    auto subscription = makeSubscription({{}, {}, subject});
    // Connected before the subscription starts, so that no notice is missed. Without a receiver
    // object the lambda runs on the emitting thread; it holds the certificates through its own
    // shared_ptr.
    QObject::connect(subscription.get(), &Subscription::messageReceived,
                     [=](const Message& message) { handle(*certificates, message); });
    controller.subscribeTo(subscription.get());
    return subscription;
}

} // namespace

// m_certificates is initialized first, as the members after it copy it. Both subscriptions are
// made before refresh() reads the database, so a certificate that is added meanwhile is not
// missed.
ServerMessageSecurityHandler::ServerMessageSecurityHandler(
    MessagingController* controller, std::shared_ptr<ClientCertificates> certificates)
    : m_certificates(std::move(certificates)),
      m_inboxes([certificates = m_certificates](qint64 serial) {
          return isSerialRevoked(serial) || !certificates->findValid(serial);
      }),
      m_added(listen(*controller, nats_subjects::kServerClientCertificateAdded, m_certificates,
                     onCertificateAdded)),
      m_revoked(listen(*controller, nats_subjects::kServerClientCertificateRevoked, m_certificates,
                       onCertificatesRevoked))
{
    m_certificates->setServerKey(
        QByteArray::fromStdString(controller->configuration().client_private_key()));
    m_certificates->refresh(ZT::DatabaseMgr::getConnection());
}

void ServerMessageSecurityHandler::setPrivateKey(const QByteArray& pem)
{
    m_certificates->setServerKey(pem);
}

ClientCertificatePtr ServerMessageSecurityHandler::certificateOf(const Message& request,
                                                                 const char* missing) const
{
    const qint64 serial = originSerialNumber(request);
    ClientCertificatePtr certificate = m_certificates->findValid(serial);
    if (certificate)
        return certificate;
    // Serves only to choose the text of the error. An expires of 0 is excluded, since the
    // comparison with the clock would count it as long expired.
    const ClientCertificatePtr known = m_certificates->find(QByteArray::number(serial));
    throw logicError(known && known->expires != 0 && hasExpired(*known) ? kExpired : missing,
                     serial);
}

Message ServerMessageSecurityHandler::admit(const Message& request)
{
    struct Admitted {
        std::shared_ptr<natsMsg> message;
        Budget::Share place;
        PeerShares<qint64>::Share share;
    };
    const qint64 serial = originSerialNumber(request);
    // A failed take() from requestsBeforeBusy refuses nothing, it only lowers the sender's limit
    // from 128 to 16. With all 512 places taken, a sender that has 20 small requests at work is
    // refused another one, while a sender with 3 still gets in.
    const std::shared_ptr<Admitted> held(
        new Admitted{request.natsMessage, requestsBeforeBusy.take(1), {}});
    held->share = m_shares.take(serial, request.memorySize() > kLargeRequest ? kWeightOfLarge : 1,
                                held->place ? kRequestsOfSender : kRequestsOfSenderWhenBusy);
    if (!held->share)
        throw logicError("NATS request: too many with serial number %1 at once", serial);
    Message admitted = request;
    // This shared_ptr points to the same natsMsg but owns held. Both shares therefore last until
    // the last copy of the admitted message is gone, and nobody has to give them back.
    admitted.natsMessage = {held, held->message.get()};
    return admitted;
}

// True means that ready is to run later in the pool. False means that it won't be called: the
// serial number is revoked, which verifyRequest() finds before any costly step, or there is no
// room to wait.
bool ServerMessageSecurityHandler::postpone(const Message& admitted, std::function<void()> ready)
{
    const qint64 serial = originSerialNumber(admitted);
    if (isSerialRevoked(serial))
        return false;
    if (m_certificates->needsLookUp(serial)) {
        // The callback only starts a check, so the verification runs in the pool and not on the
        // thread that finishes the look-up.
        if (m_certificates->lookUp(serial, admitted.memorySize(),
                                   [ready = std::move(ready)] { startCheck(ready); }))
            return true;
        throw logicError(
            "NATS request: too many wait for their certificate, refusing serial number %1", serial);
    }
    struct Places {
        Budget::Share check;
        Budget::Share bytes;
    };
    const auto places =
        std::make_shared<Places>(checksWaiting.take(1), bytesToCheck.take(admitted.memorySize()));
    if (!places->check || !places->bytes)
        return false;
    // The task holds the shares, so the places stay taken until ready() has returned.
    startCheck([places, ready = std::move(ready)] { ready(); });
    return true;
}

Message ServerMessageSecurityHandler::verifyRequest(const Message& request)
{
    const qint64 serial = originSerialNumber(request);
    if (isSerialRevoked(serial)) {
        // CertificateRevoked is thrown only if m_inboxes grants a notice for this reply subject;
        // otherwise the refusal is an ordinary error.
        if (m_inboxes.takeRevocationNotice(request.replySubject()))
            throw CertificateRevoked(serial);
        throw logicError("certificate with serial <%1> was revoked", serial);
    }
    const ClientCertificatePtr certificate =
        certificateOf(request, "NATS request: no public key verifier for serial number %1");
    if (hasExpired(*certificate))
        throw logicError(kExpired, serial);

    Message verified = request;
    // Set before the proof, but on a copy: each failure below throws, so the origin gets out only
    // with a request that has passed.
    verified.origin = certificate->owner;
    if (!request.header(kRequestIv).isNull() && !request.header(kAuthTag).isNull()) {
        // Whoever has captured a request could send it again and read the answer in clear.
        if (request.header(kReplyIv).isNull())
            throw logicError("NATS request with serial %1 is encrypted but has no Reply-IV",
                             serial);
        try {
            verified.data =
                decryptForNats(request.data, certificate->sharedSecret,
                               decoded(request, kRequestIv), decoded(request, kAuthTag));
        } catch (const std::logic_error& error) {
            throw logicError("%1 for client %2 (SN: %3): %4", "decryptData", certificate->owner.id,
                             serial, error.what());
        }
        // Only after the decryption has succeeded: a forged request must not use up the vectors of
        // the real sender.
        if (!m_vectors.take(serial, decoded(request, kRequestIv), decoded(request, kReplyIv)))
            throw logicError("NATS request with serial %1 has been used before", serial);
        // Claimed only now that the sender is proven, as for signatures below; mayHearInClear()
        // asks for these claims.
        m_inboxes.claim(request.replySubject(), certificate->owner);
        return verified;
    }
    if (request.header(kSignature).isNull())
        throw std::logic_error("NATS request missing Signature or Encryption details.");
    if (!certificate->verifier)
        throw std::logic_error("PrivateKeySignatureVerifier public key could not be loaded");
    if (!certificate->verifier->verify(request.data, decoded(request, kSignature)))
        throw logicError("signature verification failed with serial %1", serial);
    m_inboxes.claim(request.replySubject(), certificate->owner);
    return verified;
}

bool ServerMessageSecurityHandler::mayHearInClear(const Message& request)
{
    return m_inboxes.isOpenTo(request.replySubject(), request.origin.serial);
}

Message ServerMessageSecurityHandler::encryptReply(const Message& request,
                                                   const QByteArray& payload)
{
    // The Reply-IV decides, not the way the request was proven: a signed one that has it gets an
    // encrypted answer, too. Without it, a proven sender is answered only if mayHearInClear()
    // agrees.
    if (request.header(kReplyIv).isNull()) {
        if (request.origin.isProven() && !mayHearInClear(request))
            throw logicError("no answer in clear for serial number %1: others use its inbox, too",
                             request.origin.serial);
        return {request.replySubject(), payload, nullptr, {}};
    }
    // Looked up again, so a certificate that has become invalid while the request was served makes
    // this throw.
    const ClientCertificatePtr certificate =
        certificateOf(request, "no security info for serial number %1");
    const auto [cipherText, tag] =
        encryptForNats(payload, certificate->sharedSecret, decoded(request, kReplyIv));
    Message reply{request.replySubject(), cipherText, nullptr, {}};
    // Only the tag has to travel along: the vector came with the request, so the device knows it.
    reply.setHeader(kAuthTag, tag.toBase64());
    return reply;
}

bool storePublicKeyInKVStore(KeyValueWriterBase& bucket, const QByteArray& privateKeyPem)
{
    constexpr auto kName = "storePublicKeyInKVStore";
    bool isReadable = false;
    try {
        const QSslKey key = publicKeyOf(toQSslKey(privateKeyFromPem(privateKeyPem).get()));
        if (key.isNull() || key.algorithm() != QSsl::Ec)
            throw std::logic_error("the key can't be read");
        // From here on a failure comes from storing, so a later attempt may succeed and the result
        // is false. Before this line it is the key that fails; trying the same one again is
        // useless, and the result is true although nothing was stored.
        isReadable = true;
        bucket.put(nats_bucket::kRequestReplyPublicKey, key.toPem());
        logMessage(kLogInfo, "[%1] public key for client request/reply stored in K/V bucket",
                   kName);
        return true;
    } catch (const std::exception& error) {
        logMessage(kLogFatal,
                   "[%1] failed to store public key for client request/reply in K/V bucket: %2",
                   kName, error.what());
        return !isReadable;
    }
}

} // namespace msg::nats
