#include "transport/socket_monitoring.h"

#include <QMetaEnum>

#include <map>

namespace ZT {

SocketMetrics& SocketMetrics::instance()
{
    static auto* const metrics = new SocketMetrics;
    return *metrics;
}

// The labels of peers stay empty and the error is a code's name: a scan can't add time series.
void SocketMetrics::countError(QAbstractSocket::SocketError error)
{
    thread_local std::map<int, Monitoring::Counter> counters;
    auto counter = counters.find(error);
    if (counter == counters.end()) {
        const char* name = QMetaEnum::fromType<QAbstractSocket::SocketError>().valueToKey(error);
        const Monitoring::Labels labels{
            {"peer_address", ""}, {"host_name", ""}, {"error", name ? name : "UnknownSocketError"}};
        counter = counters
                      .try_emplace(error, "connection_error_total",
                                   "error while creating socket connection", labels)
                      .first;
    }
    counter->second.increment();
}

QString addressOf(const QAbstractSocket* socket)
{
    return QString::number(reinterpret_cast<quintptr>(socket), 16);
}

} // namespace ZT
