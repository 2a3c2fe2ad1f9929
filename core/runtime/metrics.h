// Metrics of the process, served in the Prometheus text format under "/metrics".
//
//     static Monitoring::Counter hits("cache_hit_total", "Answers from the cache");
//     hits.increment();
//
// Every family carries the process's "namespace" label, which is known once the exposer has been
// started: create no metric before. The same name and labels always give the same metric. Any
// thread may update.
#pragma once

#include <prometheus/counter.h>
#include <prometheus/gauge.h>
#include <prometheus/histogram.h>
#include <prometheus/registry.h>

#include <chrono>
#include <memory>
#include <string>

// Once a process; `address` is "host:port". Throws when the address can't be bound: the caller logs
// that and goes on without metrics.
void startMetricsExposer(const std::string& address, const std::string& processNamespace);
// The other way round, to a push gateway.
void startMetricsPush(const std::string& gateway, const std::string& job, int intervalMs,
                      const std::string& processNamespace);
bool isMetricsStarted();
const std::shared_ptr<prometheus::Registry>& metricsRegistry();

namespace Monitoring {

using Labels = prometheus::Labels;

class Metric {
public:
    virtual ~Metric() = default;
};

// Handles to metrics of the registry, which live until the process exits; cheap to copy.

class Counter : public Metric {
public:
    Counter(const std::string& name, const std::string& help, const Labels& labels = {});
    void increment(double value = 1) { m_counter->Increment(value); } // ignores negative values
    double value() const { return m_counter->Value(); }

private:
    friend class Timer;
    prometheus::Counter* m_counter;
};

class Gauge : public Metric {
public:
    Gauge(const std::string& name, const std::string& help, const Labels& labels = {});
    void increment(double value = 1) { m_gauge->Increment(value); }
    void decrement(double value = 1) { m_gauge->Decrement(value); }
    void set(double value) { m_gauge->Set(value); }
    double value() const { return m_gauge->Value(); }

private:
    prometheus::Gauge* m_gauge;
};

class Histogram : public Metric {
public:
    Histogram(const std::string& name, const std::string& help,
              const prometheus::Histogram::BucketBoundaries& buckets, const Labels& labels = {});
    void observe(double value) { m_histogram->Observe(value); }

private:
    prometheus::Histogram* m_histogram;
};

// Adds the whole milliseconds since its start to a counter, at every stop. Not shared by threads.
class Timer : public Metric {
public:
    explicit Timer(const Counter& total) : m_total(total.m_counter) {}
    void start();
    void stop();

private:
    prometheus::Counter* m_total;
    bool m_started = false;
    std::chrono::steady_clock::time_point m_start;
};

} // namespace Monitoring
