/*
 * Aborts requests that take longer than a limit set for their base path. Setting a limit hands it
 * to the network manager's thread, which stores it and applies it to the replies under way;
 * requests started later get it through applyLimitOfLastRequests. The map needs no lock because it
 * is used on that thread only.
 */
#include "rest/last_requests.h"

#include "rest/rest_client.h"

#include <QTimer>

namespace {

// By base path. Used on the network thread only, which may outlive the static objects.
QMap<QString, std::chrono::milliseconds>& limits()
{
    static auto* const limits = new QMap<QString, std::chrono::milliseconds>;
    return *limits;
}

void limitBelow(const QString& path, std::chrono::milliseconds limit)
{
    NetworkManager& network = NetworkManager::instance();
    QMetaObject::invokeMethod(&network, [&network, path, limit] {
        limits().insert(path, limit);
        for (QNetworkReply* reply : network.findChildren<QNetworkReply*>())
            applyLimitOfLastRequests(reply);
    });
}

} // namespace

void limitLastRequests(const RestClient& client, std::chrono::milliseconds limit)
{
    limitBelow(client.buildUrl({}).path(), limit);
}

void limitLastRequests(std::chrono::milliseconds limit)
{
    limitBelow({}, limit);
}

void applyLimitOfLastRequests(QNetworkReply* reply)
{
    for (auto limit = limits().cbegin(); limit != limits().cend(); ++limit) {
        // Each matching limit starts its own timer and the shortest one wins. The empty key
        // matches every path: with 5 seconds for all and 2 for this path, the request ends after
        // 2.
        if (reply->request().url().path().startsWith(limit.key()))
            QTimer::singleShot(limit.value(), reply, &QNetworkReply::abort);
    }
}
