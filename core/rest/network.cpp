#include "rest/network.h"

#include "rest/json.h"
#include "rest/last_requests.h"
#include "runtime/log.h"
#include "runtime/paths.h"
#include "transport/trust/certificates.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QSslCertificate>
#include <QSslConfiguration>
#include <QTimer>

#include <condition_variable>
#include <map>
#include <mutex>

using NetworkPrivate::NetworkReplyWrapper;

namespace {

constexpr qint64 kMaxReplySize = qint64(1) << 30;
// A reply that trickles in, and a request that waits for its turn, end after so many time-outs.
constexpr int kMaxTimeouts = 10;

constexpr char kTrusted[] = "trusted";           // of a manager: whom its connections trust
constexpr char kIsConnecting[] = "isConnecting"; // of a reply: its request waits for the server

// A pinned certificate is the only one accepted. Without one, a companion may present the server's
// own, often self-signed or made out to another name: whoever can do that has the server's key.
bool isKnownPeer(const QNetworkReply& reply)
{
    const QSslCertificate peer = reply.sslConfiguration().peerCertificate();
    if (peer.isNull())
        return false;
    const QSslCertificate pinned = pinnedRestCertificate();
    if (!pinned.isNull())
        return peer == pinned;
    return peer == QSslCertificate::fromPath(serverCertificatePath()).value(0);
}

// A service that refuses is asked again every few seconds: its line would soon be all that the
// service manager shows.
bool isNews(const QString& text)
{
    static std::mutex mutex;
    static auto* const nextTime = new std::map<QString, QDeadlineTimer>;
    const std::lock_guard lock(mutex);
    QDeadlineTimer& next = (*nextTime)[text];
    const bool isDue = next.hasExpired();
    if (isDue)
        next = QDeadlineTimer(std::chrono::minutes(10));
    return isDue;
}

void judgeSslErrors(QNetworkReply* reply, const QList<QSslError>& errors)
{
    if (isKnownPeer(*reply)) {
        reply->ignoreSslErrors();
        return;
    }
    for (const QSslError& error : errors) {
        const QString text =
            fillText("SSL Error %1 (%2)", error.errorString(), reply->url().authority());
        logMessage(isNews(text) ? kLogFatal : kLogDebug, text);
    }
    // OpenSSL keeps the system's CAs that it has read, and looks for no other of the same name: one
    // that has been renewed since counts for new managers only.
    reply->manager()->setProperty(kTrusted, {});
}

void deleteIfIdle(QNetworkAccessManager* manager)
{
    if (std::ranges::all_of(manager->findChildren<QNetworkReply*>(Qt::FindDirectChildrenOnly),
                            &QNetworkReply::isFinished))
        manager->deleteLater();
}

// Ends the request when nothing moves for that long. Qt's own time-out would also count the time in
// which the request waits for one of the few connections to its server: of many that are sent at
// once the last ones would fail although the server is well.
void limitSilence(QNetworkReply* reply, std::chrono::milliseconds timeout)
{
    auto* timer = new QTimer(reply);
    timer->setSingleShot(true);
    timer->setInterval(timeout);
    const auto restart = [timer] { timer->start(); };
    const auto noteConnecting = [=](bool isConnecting) {
        return [=] {
            reply->setProperty(kIsConnecting, isConnecting);
            restart();
        };
    };
    QObject::connect(timer, &QTimer::timeout, reply, &QNetworkReply::abort);
    QObject::connect(reply, &QNetworkReply::socketStartedConnecting, timer, noteConnecting(true));
    QObject::connect(reply, &QNetworkReply::requestSent, timer, noteConnecting(false));
    QObject::connect(reply, &QNetworkReply::uploadProgress, timer, restart);
    QObject::connect(reply, &QNetworkReply::downloadProgress, timer, restart);
    // A child, too: QTimer::singleShot() would keep one for minutes after each answer.
    auto* end = new QTimer(reply);
    end->setSingleShot(true);
    end->callOnTimeout(reply, &QNetworkReply::abort);
    end->start(timeout * kMaxTimeouts);
}

// Most redirects turn a request into a GET, often of a page to log on with.
bool hasBecomeGet(const QNetworkReply& reply, const QByteArray& verb)
{
    return reply.operation() == QNetworkAccessManager::GetOperation && verb != "GET";
}

// "Under maintenance", or a page to log on with. Who stands in front of a service may call that a
// success.
bool isPageForPeople(const QByteArray& body)
{
    const QByteArray start = body.left(200).trimmed().left(14).toLower();
    return start == "<!doctype html" || start.startsWith("<html");
}

// Of a body that it has sent a second time, after a redirect, Qt may say that it ended too soon,
// when the service has long taken it.
bool isAnsweredAllTheSame(const QNetworkReply& reply, const QByteArray& body)
{
    return reply.error() == QNetworkReply::UnknownNetworkError &&
           reply.header(QNetworkRequest::ContentLengthHeader) == body.size();
}

// Where a name has addresses of both kinds, Qt keeps to the kind that has answered first, also when
// only the other one is left. An address that leads nowhere refuses nothing: we give up connecting.
bool hasLostServer(const QNetworkReply& reply)
{
    const bool isOnlySlow = reply.error() == QNetworkReply::OperationCanceledError &&
                            !reply.property(kIsConnecting).toBool();
    return reply.error() != QNetworkReply::NoError && !isOnlySlow &&
           reply.attribute(QNetworkRequest::HttpStatusCodeAttribute).isNull();
}

NetworkReply collectReply(QNetworkReply& source, const QByteArray& verb)
{
    constexpr int kSeeOther = 303;
    NetworkReply reply;
    reply.status = source.attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt();
    reply.errorNumber = source.error();
    reply.headers = source.rawHeaderPairs();
    if (source.isOpen()) // not after abort()
        reply.body = source.readAll();
    if (source.error() == QNetworkReply::OperationCanceledError)
        reply.error = QStringLiteral("The request was given up: no complete answer in time");
    else if (reply.status >= 400 || (source.error() != QNetworkReply::NoError &&
                                     !isAnsweredAllTheSame(source, reply.body)))
        reply.error = source.errorString();
    else if (hasBecomeGet(source, verb)) {
        reply.status = kSeeOther;
        reply.error = QStringLiteral("The service didn't take the request, and named another page");
    } else if (isPageForPeople(reply.body)) {
        reply.error = QStringLiteral("A page for people came instead of the service's answer");
    }
    return reply;
}

} // namespace

QVariant NetworkReply::json() const
{
    return variantFromJson(body);
}

QString NetworkReply::details() const
{
    return json().toMap().value(QStringLiteral("details")).toString();
}

QString NetworkReply::toString() const
{
    const QString detail = details();
    return detail.isEmpty() ? error : error + QStringLiteral(": ") + detail;
}

QJsonObject jsonObjectFromReply(const NetworkReply& reply)
{
    return jsonObjectFromBytes(reply.body);
}

QByteArray findRawHeader(const QList<QNetworkReply::RawHeaderPair>& headers, const QByteArray& name)
{
    for (const auto& [candidate, value] : headers) {
        if (candidate.compare(name, Qt::CaseInsensitive) == 0)
            return value;
    }
    return {};
}

NetworkReply waitForResult(NetworkReplyWrapper* wrapper, const std::function<void()>& start,
                           std::optional<std::chrono::seconds> timeout)
{
    struct Waiter {
        std::mutex mutex;
        std::condition_variable arrived;
        std::optional<NetworkReply> reply;
    };
    // The slot owns its part: it may still run when this caller has gone.
    const auto waiter = std::make_shared<Waiter>();
    QObject::connect(wrapper, &NetworkReplyWrapper::finished, [waiter](const NetworkReply& reply) {
        const std::lock_guard lock(waiter->mutex);
        waiter->reply = reply;
        waiter->arrived.notify_one();
    });

    start();
    const auto begin = std::chrono::steady_clock::now();
    std::unique_lock lock(waiter->mutex);
    while (!waiter->reply) {
        if (NetworkManager::instance().isStopped())
            throw std::runtime_error("waitForResult cancelled to allow client to shut down");
        if (timeout && std::chrono::steady_clock::now() - begin >= *timeout)
            throw TimeoutError("waitForResult timed out.");
        waiter->arrived.wait_for(lock, std::chrono::seconds(1));
    }
    return std::move(*waiter->reply);
}

NetworkManager& NetworkManager::instance()
{
    // Never destroyed: a thread that still works at exit finds it, stopped.
    static NetworkManager* const manager = new NetworkManager;
    return *manager;
}

NetworkManager::NetworkManager()
{
    qRegisterMetaType<NetworkReply>();
    m_thread.setObjectName(QStringLiteral("network"));
    moveToThread(&m_thread);
    m_thread.start();
    qAddPostRoutine([] { instance().stop(); });
}

void NetworkManager::stop()
{
    m_stopped = true;
    // The connections go on their own thread; also those that only a running request still keeps.
    QMetaObject::invokeMethod(
        this,
        [this] {
            qDeleteAll(findChildren<QNetworkAccessManager*>(Qt::FindDirectChildrenOnly));
            m_thread.quit();
        },
        Qt::QueuedConnection);
    m_thread.wait();
}

void NetworkManager::send(const QByteArray& verb, const QNetworkRequest& request,
                          const QByteArray& body, NetworkReplyWrapper* wrapper)
{
    if (m_stopped) {
        delete wrapper;
        return;
    }
    wrapper->moveToThread(&m_thread);
    QMetaObject::invokeMethod(
        this, [=, this] { start(verb, request, body, wrapper); }, Qt::QueuedConnection);
}

NetworkReply NetworkManager::sendAndWait(const QByteArray& verb, const QNetworkRequest& request,
                                         const QByteArray& body)
{
    NetworkReply failure;
    failure.errorNumber = QNetworkReply::OperationCanceledError;
    if (QThread::currentThread() == &m_thread) {
        failure.error = QStringLiteral("The network thread can't wait for itself");
        logMessage(kLogFatal, "[%1] %2", "NetworkManager::sendAndWait", failure.error);
        return failure;
    }
    auto* wrapper = new NetworkReplyWrapper;
    try {
        return waitForResult(wrapper, [&] { send(verb, request, body, wrapper); });
    } catch (const std::runtime_error& error) {
        failure.error = QString::fromUtf8(error.what());
        return failure;
    }
}

// Kept connections are told apart by their server only: a request with a certificate of its own
// would get one that was opened without it.
QNetworkAccessManager* NetworkManager::connectionsFor(const QNetworkRequest& request)
{
    auto create = [this] {
        auto* manager = new QNetworkAccessManager(this);
        connect(manager, &QNetworkAccessManager::sslErrors, manager, judgeSslErrors);
        return manager;
    };
    if (!request.sslConfiguration().localCertificate().isNull())
        return create();
    QNetworkAccessManager*& manager = m_managers[CallKind(request.attribute(kCallKind).toInt())];
    // They also keep the CAs of the first request, even when that one failed.
    const auto trusted = QVariant::fromValue(request.sslConfiguration().caCertificates());
    if (manager && manager->property(kTrusted) != trusted)
        deleteIfIdle(std::exchange(manager, nullptr));
    if (!manager) {
        manager = create();
        manager->setProperty(kTrusted, trusted);
    }
    return manager;
}

void NetworkManager::start(const QByteArray& verb, QNetworkRequest request, const QByteArray& body,
                           NetworkReplyWrapper* wrapper)
{
    QSslConfiguration tls = request.sslConfiguration();
    tls.setPeerVerifyMode(QSslSocket::VerifyPeer);
    request.setSslConfiguration(tls);
    const std::chrono::milliseconds timeout =
        request.transferTimeout() == 0 ? kDefaultTransferTimeout
                                       : std::chrono::milliseconds(request.transferTimeout());
    request.setAttribute(QNetworkRequest::Http2AllowedAttribute, false);
    // The clients of one server don't share cookies: each request carries its own secret. Qt's
    // reuse of logins stays on, since without it a proxy never gets its password.
    for (const auto attribute :
         {QNetworkRequest::CookieLoadControlAttribute, QNetworkRequest::CookieSaveControlAttribute})
        request.setAttribute(attribute, QNetworkRequest::Manual);

    QNetworkAccessManager* manager = connectionsFor(request);
    request.setTransferTimeout(0);
    QNetworkReply* reply = verb == "GET"    ? manager->get(request)
                           : verb == "POST" ? manager->post(request, body)
                           : verb == "PUT"  ? manager->put(request, body)
                                            : manager->sendCustomRequest(request, verb, body);
    connect(reply, &QNetworkReply::downloadProgress, reply, [reply](qint64 received, qint64 total) {
        if (qMax(received, total) > kMaxReplySize)
            reply->abort();
    });
    limitSilence(reply, timeout);
    applyLimitOfLastRequests(reply);
    wrapper->setParent(reply); // and goes with it, also when the process ends first
    connect(reply, &QNetworkReply::finished, wrapper, [=, this] {
        emit wrapper->finished(collectReply(*reply, verb));
        reply->deleteLater();
        const auto kept = std::ranges::find_if(
            m_managers, [&](const auto& entry) { return entry.second == manager; });
        if (kept != m_managers.end() && !hasLostServer(*reply))
            return;
        if (kept != m_managers.end())
            kept->second = nullptr;
        deleteIfIdle(manager);
    });
}
