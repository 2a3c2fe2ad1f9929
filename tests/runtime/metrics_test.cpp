/*
 * Counts in the process, then fetches the metrics over HTTP from a local port and looks for the
 * counter in the answer.
 */
#include "runtime/metrics.h"

#include <QTcpServer>
#include <QTcpSocket>

#include <gtest/gtest.h>

namespace {

quint16 freePort()
{
    // No port is given, so the system picks a free one; it is released when the server goes out of
    // scope, before the exposer binds it.
    QTcpServer server;
    server.listen(QHostAddress::LocalHost);
    return server.serverPort();
}

QByteArray fetchMetrics(quint16 port)
{
    QTcpSocket socket;
    socket.connectToHost(QHostAddress::LocalHost, port);
    socket.write("GET /metrics HTTP/1.0\r\n\r\n");
    // There is no event loop here, so waiting also sends the request. The loop ends when the
    // server has closed the connection and nothing more arrives.
    while (socket.waitForReadyRead(5000) || socket.state() == QTcpSocket::ConnectedState) {
    }
    return socket.readAll();
}

} // namespace

TEST(Metrics, AreServedUnderTheNamespaceOfTheProcess)
{
    const quint16 port = freePort();
    startMetricsExposer("127.0.0.1:" + std::to_string(port), "zephtor_test");
    startMetricsExposer("127.0.0.1:1", "ignored"); // only the first call counts

    // The negative step is ignored, and a second counter with the same name and labels adds to the
    // same value: 2 + 0 + 1 = 3.
    Monitoring::Counter hits("cache_hit_total", "Answers from the cache", {{"cache", "names"}});
    hits.increment(2);
    hits.increment(-5);
    Monitoring::Counter("cache_hit_total", "Answers from the cache", {{"cache", "names"}})
        .increment();
    EXPECT_EQ(hits.value(), 3);

    Monitoring::Timer timer(hits);
    timer.stop(); // never started: adds nothing
    EXPECT_EQ(hits.value(), 3);

    const QByteArray answer = fetchMetrics(port);
    EXPECT_TRUE(answer.contains("cache_hit_total{cache=\"names\",namespace=\"zephtor_test\"} 3") ||
                answer.contains("cache_hit_total{namespace=\"zephtor_test\",cache=\"names\"} 3"))
        << answer.constData();
}
