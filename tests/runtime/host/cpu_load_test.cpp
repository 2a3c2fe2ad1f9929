/*
 * Feeds one sampler a series of /proc/stat texts; each result depends on the sample before, so the
 * order of the rows matters.
 */
#include "runtime/host/cpu_load.h"

#include <gtest/gtest.h>

TEST(CpuLoad, IsTheBusyShareBetweenTwoSamples)
{
    // For cpu0 the second sample adds 10 + 10 + 9 busy and 71 idle ticks, hence 29 percent.
    const struct {
        const char* what;
        const char* procStat;
        QList<quint32> loads;
    } samples[] = {
        {"the first", "cpu  9 9 9 9\ncpu0 10 0 0 10 5\ncpu1 10 0 0 10 5\nintr 1\n", {}},
        {"four columns count",
         "cpu  9 9 9 9\ncpu0 20 10 9 81 999\ncpu1 10 0 0 110 5\nintr 1\n",
         {29, 0}},
        {"no tick, no rest", "cpu  9 9 9 9\ncpu0 20 10 9 81\ncpu1 60 0 0 110\n", {0, 100}},
        {"counters go back", "cpu  9 9 9 9\ncpu0 1 1 1 500\ncpu1 160 0 0 60\n", {0, 100}},
        {"another number of processors", "cpu  10 0 0 10\nintr 1\ncpu0 1 1 1 1\n", {}},
        {"the sum alone", "cpu  11 0 0 13\nintr 1\n", {25}},
    };
    CpuLoadSampler sampler;
    for (const auto& sample : samples)
        EXPECT_EQ(sampler.sampleCpuLoad(sample.procStat), sample.loads) << sample.what;
}
