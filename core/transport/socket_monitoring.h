// What can be seen of the sockets from outside: the metrics of the process, and their names in the
// log.
#pragma once

#include "runtime/metrics.h"

#include <QAbstractSocket>

namespace ZT {

// Made when the first socket is, thus after the process has named its metrics.
struct SocketMetrics {
    static SocketMetrics& instance();

    static void countError(QAbstractSocket::SocketError error);

    Monitoring::Gauge active{"tcp_active_connections", "number of active connections"};
    Monitoring::Counter received{"tcp_received_bytes_total", "total bytes received"};
    Monitoring::Counter transmitted{"tcp_transmitted_bytes_total", "total bytes transsmitted"};
    Monitoring::Counter encrypted{"connection_encrypted_total",
                                  "connections that completed the TLS handshake",
                                  {{"peer_address", ""}, {"host_name", ""}}};
};

// The object's address.
QString addressOf(const QAbstractSocket* socket);

} // namespace ZT
