// The process's way out over HTTPS: one thread runs every request, whoever asks for it.
//
//     NetworkReply reply = network.sendAndWait("GET", request);                       // waits
//     network.sendWithCallback("GET", request, {}, this, &Thing::onReply);            // calls back
//
// Each request verifies its peer, whatever the process's TLS default says, and ends within a
// bounded time.
#pragma once

#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QNetworkRequest>
#include <QThread>
#include <QVariant>

#include <atomic>
#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <stdexcept>

// A finished exchange. A value.
struct NetworkReply {
    int status = 0; // of HTTP; 0 without an answer
    // Empty on success. Set when the exchange failed, when the status is 400 or above, and when the
    // service has sent elsewhere what was to change something: nobody has done it then.
    QString error;
    int errorNumber = 0; // QNetworkReply::NetworkError
    QByteArray body;
    QList<QNetworkReply::RawHeaderPair> headers;

    bool failed() const { return !error.isEmpty(); }
    // The body parsed from JSON, anew by each call; invalid when it isn't JSON.
    QVariant json() const;
    // The text under "details" of a JSON object; else empty.
    QString details() const;
    // What went wrong, for the log: the error, then ": " and the details when there are any.
    QString toString() const;
};
Q_DECLARE_METATYPE(NetworkReply)

// The body as a JSON object; empty when it is none.
QJsonObject jsonObjectFromReply(const NetworkReply& reply);

// The value of the first header with this name, whatever its case; empty when there is none.
QByteArray findRawHeader(const QList<QNetworkReply::RawHeaderPair>& headers,
                         const QByteArray& name);

class TimeoutError : public std::runtime_error {
    using std::runtime_error::runtime_error;
};

namespace NetworkPrivate {

// One request's way back: emits finished() once, on the network thread, and deletes itself. A slot
// with a receiver runs on the receiver's thread, or not at all when the receiver has died.
class NetworkReplyWrapper : public QObject {
    Q_OBJECT
signals:
    void finished(const NetworkReply& reply);
};

} // namespace NetworkPrivate

// Calls `start`, then waits for the wrapper's reply; works on any thread but the network's own,
// with or without an event loop. Throws TimeoutError, or std::runtime_error when the network thread
// stops.
NetworkReply waitForResult(NetworkPrivate::NetworkReplyWrapper* wrapper,
                           const std::function<void()>& start,
                           std::optional<std::chrono::seconds> timeout = std::nullopt);

// There are six connections to each server. Requests of one kind wait for each other, and never
// hold up another kind: an attribute of the request, usual when it isn't set.
enum class CallKind { Usual, Slow, Report };
constexpr auto kCallKind = QNetworkRequest::Attribute(QNetworkRequest::User + 1);

class NetworkManager : public QObject {
    Q_OBJECT
public:
    // Started on first use; stops when the application object is destroyed.
    static NetworkManager& instance();

    // From any thread. Takes over the wrapper, which must live on the calling thread.
    void send(const QByteArray& verb, const QNetworkRequest& request, const QByteArray& body,
              NetworkPrivate::NetworkReplyWrapper* wrapper);

    // Every failure, that of the waiting included, is told in the reply.
    NetworkReply sendAndWait(const QByteArray& verb, const QNetworkRequest& request,
                             const QByteArray& body = {});

    // `callback` takes a NetworkReply: a member function of the receiver, or any callable. It runs
    // on the receiver's thread.
    template <typename Receiver, typename Callback>
    void sendWithCallback(const QByteArray& verb, const QNetworkRequest& request,
                          const QByteArray& body, Receiver* receiver, Callback callback)
    {
        auto* wrapper = new NetworkPrivate::NetworkReplyWrapper;
        connect(wrapper, &NetworkPrivate::NetworkReplyWrapper::finished, receiver, callback);
        send(verb, request, body, wrapper);
    }

    bool isStopped() const { return m_stopped; }

private:
    NetworkManager();
    void start(const QByteArray& verb, QNetworkRequest request, const QByteArray& body,
               NetworkPrivate::NetworkReplyWrapper* wrapper);
    QNetworkAccessManager* connectionsFor(const QNetworkRequest& request);
    void stop();

    QThread m_thread;
    std::atomic<bool> m_stopped{false};
    std::map<CallKind, QNetworkAccessManager*> m_managers; // used on the network thread only
};

constexpr std::chrono::milliseconds kDefaultTransferTimeout{60000};
