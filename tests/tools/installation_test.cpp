// What the package for servers holds, and how its document is written.
#include "support/locations.h"

#include <QDir>
#include <QProcess>
#include <QRegularExpression>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <unistd.h>

namespace {

QByteArray outputOf(const QString& program, const QStringList& arguments)
{
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    // Of programs with a sanitizer, dpkg takes more than a minute to tell what they depend on.
    const bool hasEnded = process.waitForFinished(300'000);
    const QByteArray output = process.readAll();
    EXPECT_TRUE(hasEnded && process.exitCode() == 0) << qPrintable(program) << output.constData();
    return output;
}

TEST(Installation, NeedsNothingOfTheBuildMachine)
{
    const QTemporaryDir folder;
    const QString package = folder.filePath("zephtor-server.deb");
    const QString root = folder.filePath("root");
    outputOf("cpack", {"--config", buildPath("CPackConfig.cmake"), "-B", folder.path()});
    outputOf("dpkg-deb", {"-x", package, root});
    EXPECT_TRUE(outputOf("dpkg-deb", {"-f", package, "Depends"}).contains("libpq5"));

    const auto run = [&](const QString& command) {
        return outputOf("unshare",
                        {geteuid() == 0 ? "-m" : "-rm", "sh", "-c",
                         "[ ! -d $0/opt ] || mount --bind $0/opt /opt; cd $0/usr/bin; " + command,
                         root});
    };
    const QByteArray libraries = run("ldd ztxserver ztldap ztxfilesets");
    EXPECT_EQ(libraries.count(OPENSSL_LIBRARY_DIR "/libcrypto"), 3) << libraries.constData();
    EXPECT_FALSE(libraries.contains("not found") || libraries.contains(buildPath("").toUtf8()))
        << libraries.constData();
    // Another OpenSSL beside that one would crash it.
    EXPECT_TRUE(run("./ztxserver -V").contains("17.0.0"));
    EXPECT_TRUE(QFile::exists(root + "/usr/share/zephtor/schema/10-admin.sql"));

    // The check fails for a unit whose programs aren't there.
    ASSERT_TRUE(QDir(root).mkdir("bin") && QFile::copy("/bin/sh", root + "/bin/sh"));
    QStringList check{"verify", "--man=no", "--recursive-errors=no", "--root=" + root};
    for (const QFileInfo& unit : QDir(root + "/usr/lib/systemd/system").entryInfoList(QDir::Files))
        check.append(unit.filePath());
    EXPECT_EQ(check.size(), 4 + 4);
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
