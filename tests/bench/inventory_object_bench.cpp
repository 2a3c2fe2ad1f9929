// Copying an inventory object must cost what copying its map costs: one reference count, however
// many properties it has.

#include "inventory/ZTIClient.h"

#include <QElapsedTimer>

#include <algorithm>
#include <cstdio>

namespace {

// Nanoseconds for one copy and its release, the best of several rounds.
template <typename Value>
double copyTime(const Value& value)
{
    constexpr int kCopies = 1'000'000;
    qint64 best = std::numeric_limits<qint64>::max();
    for (int round = 0; round < 9; ++round) {
        QElapsedTimer timer;
        timer.start();
        for (int i = 0; i < kCopies; ++i) {
            const Value copy(value);
            asm volatile("" : : "r"(&copy) : "memory"); // the copy has to be made
        }
        best = std::min(best, timer.nsecsElapsed());
    }
    return double(best) / kCopies;
}

} // namespace

int main()
{
    QVariantMap properties;
    for (int i = 0; i < 200; ++i)
        properties.insert(QStringLiteral("property_%1").arg(i), i);

    const double map = copyTime(properties);
    const double client = copyTime(ZTIClient(properties));
    std::printf("copy of a client with 200 properties: %.1f ns, of its map: %.1f ns, ratio %.2f\n",
                client, map, client / map);
}
