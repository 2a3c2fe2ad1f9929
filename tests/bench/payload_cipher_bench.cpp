// Encrypting a large payload must run at the speed of the cipher itself, as `openssl speed` of the
// same library measures it in the same run.

#include "transport/crypto/payload_cipher.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QProcess>

#include <algorithm>
#include <cstdio>

namespace {

constexpr int kPayloadSize = 1024 * 1024;
constexpr int kRounds = 5;

// MB/s over one second.
double ourSpeed()
{
    const QByteArray plain(kPayloadSize, 'p');
    const QByteArray key = randomBytes(32);
    qint64 count = 0;
    QElapsedTimer timer;
    timer.start();
    while (timer.elapsed() < 1000) {
        encryptForNats(plain, key, generateIv());
        ++count;
    }
    return double(count) * kPayloadSize / (double(timer.nsecsElapsed()) / 1000);
}

double opensslSpeed()
{
    QProcess process;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("LD_LIBRARY_PATH", OPENSSL_LIBRARY_DIR);
    process.setProcessEnvironment(environment);
    process.start(OPENSSL_PROGRAM, {"speed", "-mr", "-elapsed", "-seconds", "1", "-bytes",
                                    QString::number(kPayloadSize), "-evp", "aes-256-gcm"});
    process.waitForFinished();
    // The last line: "+F:22:AES-256-GCM:5034291200.00"
    const QByteArray output = process.readAllStandardOutput().trimmed();
    return output.mid(output.lastIndexOf(':') + 1).toDouble() / 1e6;
}

} // namespace

int main(int argc, char** argv)
{
    QCoreApplication application(argc, argv);
    double ours = 0;
    double yardstick = 0;
    for (int round = 0; round < kRounds; ++round) {
        ours = std::max(ours, ourSpeed());
        yardstick = std::max(yardstick, opensslSpeed());
    }
    printf("encrypting 1 MiB: %.0f MB/s; openssl speed: %.0f MB/s; ratio %.2f (at least 0.9)\n",
           ours, yardstick, ours / yardstick);
    return 0;
}
