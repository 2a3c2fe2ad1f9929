/*
 * Keeps the single registry of the process and offers two ways out for its contents: an HTTP
 * endpoint or a timer that pushes to a gateway. The start function that runs first takes the
 * shared flag, stores the namespace label and hands over the registry. The metric constructors
 * then read that label through family(), which is why they have to run later.
 */
#include "runtime/metrics.h"

#include "runtime/host/machine.h"

#include <QTimer>

#include <prometheus/exposer.h>
#include <prometheus/gateway.h>

#include <atomic>

namespace {

std::atomic<bool> started{false};
std::string processNamespaceLabel;

template <typename Builder>
auto& family(Builder builder, const std::string& name, const std::string& help)
{
    // Reads the label at each call: a family built before a start function ran would carry an
    // empty namespace.
    return builder.Name(name)
        .Help(help)
        .Labels({{"namespace", processNamespaceLabel}})
        .Register(*metricsRegistry());
}

} // namespace

const std::shared_ptr<prometheus::Registry>& metricsRegistry()
{
    // With Merge, registering the same name and labels again returns the family already there;
    // Throw would raise an exception.
    static const auto registry =
        std::make_shared<prometheus::Registry>(prometheus::Registry::InsertBehavior::Merge);
    return registry;
}

bool isMetricsStarted()
{
    return started;
}

void startMetricsExposer(const std::string& address, const std::string& processNamespace)
{
    // The exchange lets one caller through, whichever of the two functions it chose.
    if (started.exchange(true))
        return;
    processNamespaceLabel = processNamespace;
    // By itself it has two threads and waits half a minute for a question: two silent connections
    // would make a process look dead.
    static prometheus::Exposer exposer(
        {"listening_ports", address, "num_threads", "8", "request_timeout_ms", "2000"});
    exposer.RegisterCollectable(metricsRegistry(), "/metrics");
}

void startMetricsPush(const std::string& gateway, const std::string& job, int intervalMs,
                      const std::string& processNamespace)
{
    if (started.exchange(true))
        return;
    processNamespaceLabel = processNamespace;
    // "push:9091" gives host "push" and port "9091"; without a colon the whole text is the host
    // and the port stays empty.
    const auto colon = gateway.find(':');
    static prometheus::Gateway client(gateway.substr(0, colon),
                                      colon == std::string::npos ? "" : gateway.substr(colon + 1),
                                      job, {{"instance", hostName()}});
    client.RegisterCollectable(metricsRegistry());
    static QTimer timer;
    // Fires only while the thread that called this runs an event loop.
    QObject::connect(&timer, &QTimer::timeout, [] { client.AsyncPush(); });
    timer.start(intervalMs);
}

namespace Monitoring {

Counter::Counter(const std::string& name, const std::string& help, const Labels& labels)
    : m_counter(&family(prometheus::BuildCounter(), name, help).Add(labels))
{}

Gauge::Gauge(const std::string& name, const std::string& help, const Labels& labels)
    : m_gauge(&family(prometheus::BuildGauge(), name, help).Add(labels))
{}

Histogram::Histogram(const std::string& name, const std::string& help,
                     const prometheus::Histogram::BucketBoundaries& buckets, const Labels& labels)
    : m_histogram(&family(prometheus::BuildHistogram(), name, help).Add(labels, buckets))
{}

void Timer::start()
{
    if (m_started)
        return;
    m_started = true;
    m_start = std::chrono::steady_clock::now();
}

void Timer::stop()
{
    if (!m_started)
        return;
    const auto elapsed = std::chrono::steady_clock::now() - m_start;
    // The cast truncates, so 2.9 ms adds 2 and anything under a millisecond adds 0.
    m_total->Increment(
        double(std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count()));
}

} // namespace Monitoring
