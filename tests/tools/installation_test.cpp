// What `cmake --install` leaves under a prefix.
#include "support/locations.h"

#include <QDir>
#include <QProcess>
#include <QRegularExpression>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

QByteArray outputOf(const QString& program, const QStringList& arguments)
{
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    const bool hasEnded = process.waitForFinished(120'000);
    const QByteArray output = process.readAll();
    EXPECT_TRUE(hasEnded && process.exitCode() == 0) << qPrintable(program) << output.constData();
    return output;
}

TEST(Installation, StandsWithoutTheBuildFolder)
{
    const QTemporaryDir prefix;
    outputOf("cmake", {"--install", buildPath("install"), "--prefix", prefix.path()});

    for (const QString program : {"ztxserver", "ztldap", "ztxfilesets"}) {
        const QByteArray libraries = outputOf("ldd", {prefix.filePath("bin/" + program)});
        EXPECT_TRUE(libraries.contains(OPENSSL_LIBRARY_DIR "/libcrypto")) << libraries.constData();
        EXPECT_FALSE(libraries.contains("not found") || libraries.contains(buildPath("").toUtf8()))
            << libraries.constData();
    }
    EXPECT_TRUE(outputOf(prefix.filePath("bin/ztxserver"), {"-V"}).contains("17.0.0"));
    EXPECT_TRUE(QFile::exists(prefix.filePath("share/zephtor/schema/10-admin.sql")));

    // The check fails for a unit whose program isn't there.
    QStringList check{"verify", "--man=no", "--recursive-errors=no"};
    for (const QFileInfo& unit :
         QDir(prefix.filePath("lib/systemd/system")).entryInfoList(QDir::Files))
        check.append(unit.filePath());
    EXPECT_EQ(check.size(), 3 + 4);
    outputOf("systemd-analyze", check);
}

// The server has the document as plain text, with the commands of its lists indented: a shell would
// never find the end of a here-document.
TEST(Installation, TakesItsCommandsAsTheyStandInTheDocument)
{
    QFile document(sourcePath("docs/operating.md"));
    ASSERT_TRUE(document.open(QIODevice::ReadOnly));
    static const QRegularExpression indentedEnd("^ +(SQL|END|EOF)$",
                                                QRegularExpression::MultilineOption);
    EXPECT_EQ(indentedEnd.match(document.readAll()).captured().toStdString(), "");
}

} // namespace
