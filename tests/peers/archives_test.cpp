/*
 * Checks zip writing, zip extraction and the package readers against command line tools: one side
 * makes a file, the other reads it, and the results are compared. The fixture gives each test its
 * own temporary folder, in which shell() runs its commands, write() puts its files and extract()
 * looks for a.zip, so a test makes that archive before it extracts. Debian and flat packages are
 * built the same way, then turned into installer lists that are compared field by field or as
 * protobuf's short text.
 */
#include "peers/archives.h"

#include "agent/packages/installer_info.h"
#include "peers/package_readers.h"
#include "runtime/host/files.h"
#include "runtime/process/process_executor.h"

#include <gtest/gtest.h>

#include <clocale>

namespace {

class Archives : public testing::Test {
protected:
    // Names such as ü must survive although this process has no UTF-8 locale. The shell commands
    // set one for themselves, so the tools still read and print such names as UTF-8.
    Archives() { std::setlocale(LC_ALL, "C"); } // as in a service

    // Because of -e, a command that fails ends the whole line and fails the test with its error
    // output. The output comes back without its last newline, so expected texts are written
    // without one.
    std::string shell(const QString& command) const
    {
        const ProcessOutcome outcome =
            runProcess({"/bin/sh",
                        {"-ec", "export LC_ALL=C.UTF-8; cd " + folder.path() + "; " + command},
                        90000});
        EXPECT_TRUE(outcome.succeeded()) << outcome.errorOutput.constData();
        return outcome.output.trimmed().toStdString();
    }
    void write(const QString& name, const QByteArray& content) const
    {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }
    // The reason of a failure.
    std::string extract(const QString& target, bool skipMacMetadata = false) const
    {
        QString error;
        const bool succeeded = extractZipArchive(folder.filePath("a.zip"), folder.filePath(target),
                                                 skipMacMetadata, error);
        // Success and an empty error text have to go together, so the text returned here is enough
        // to tell both. The folder's path is cut out of it, which lets tests expect fixed words.
        EXPECT_EQ(succeeded, error.isEmpty());
        return error.remove(folder.path() + "/").toStdString();
    }

    const QTemporaryDir folder;
};

std::string described(const gpb_installer::InstallerInfoList& list)
{
    return list.ShortDebugString();
}

} // namespace

TEST_F(Archives, OursAreReadByUnzip)
{
    // The buffer starts with other bytes, so the archive has to come out readable whatever the
    // buffer held before.
    QByteArray zip = "left over";
    QString error;
    const QDateTime time = QDateTime::fromSecsSinceEpoch(1700000000);
    ASSERT_TRUE(createZipArchive(
        {{"logs/ü.txt", QByteArray(100000, 'x'), time}, {"empty", {}, time}}, zip, error));
    write("a.zip", zip);
    EXPECT_EQ(
        shell("unzip -qt a.zip >/dev/null; unzip -q a.zip; stat -c '%n %s %a %Y' logs/* empty"),
        "logs/ü.txt 100000 644 1700000000\nempty 0 644 1700000000");

    // An archive without entries is valid too, and extracting it is no failure.
    ASSERT_TRUE(createZipArchive({}, zip, error));
    write("a.zip", zip);
    EXPECT_EQ(extract("nothing"), "");
}

TEST_F(Archives, ThoseOfBsdtarAreExtractedAsTheyWere)
{
    // The target lies below "above", a link to real. Links above the target may be followed, so
    // the files are expected in real/all, with the mode 750 and the link inside the archive
    // intact.
    shell("mkdir -p in/sub/__MACOSX real; seq 50000 >in/sub/ü; chmod 750 in/sub/ü; ln -s sub/ü "
          "in/link;"
          "touch in/sub/.DS_Store in/sub/__MACOSX/x; ln -s real above; bsdtar --format zip -cf "
          "a.zip -C in .");
    EXPECT_EQ(extract("above/all"), "");
    EXPECT_EQ(shell("diff -r --no-dereference in real/all; stat -c %a real/all/sub/ü"), "750");
    // The target's own path contains __MACOSX and must still be filled: what is skipped is decided
    // by the names inside the archive. Of the folder sub, just ü is left.
    EXPECT_EQ(extract("__MACOSX/some", true), "");
    EXPECT_EQ(shell("ls -A __MACOSX/some/sub"), "ü");
}

TEST_F(Archives, AHostileOneMakesNothingOutsideItsTarget)
{
    // Each case has the commands that make the archive and the start of the expected reason. $zip
    // stands unquoted so that it splits into options. The third case packs the link "out" ahead of
    // a file below it, while the fourth finds the link already in the target. In the sixth, x is
    // stored uncompressed and is 288894 bytes long, so the byte changed at offset 5000 lies in its
    // data and breaks the checksum.
    const std::pair<const char*, const char*> cases[] = {
        {"bsdtar -P -s ,x,../outside/x, $zip x",
         "Refusing to extract ../outside/x outside of target"},
        {"bsdtar -P -s ,x,a/../../target2, $zip x",
         "Refusing to extract a/../../target2 outside of target"},
        {"bsdtar -s ,x,out/new/x, $zip out x", "Failed to create directory target/out/new"},
        {"mv out target; bsdtar -s ,x,out/x, $zip x", "Failed to create directory target/out"},
        {"bsdtar $zip x; truncate -s 5000 a.zip", "Failed to write file data for target/x: "},
        {"bsdtar --options zip:compression=store $zip x; printf '?' | dd of=a.zip bs=1 seek=5000 "
         "conv=notrunc",
         "Failed to write file data for target/x: ZIP bad CRC"},
        {"rm a.zip", "Failed to open"},
    };
    for (const auto& [making, reason] : cases) {
        shell(QString("rm -rf *; mkdir target outside; seq 50000 >x; ln -s $PWD/outside out; "
                      "zip='--format zip -cf a.zip'; touch a.zip; ") +
              making);
        // What lies in the target may change, even when extraction fails halfway, so it is left
        // out of the list. Anything else that appears or disappears shows up as a difference.
        const std::string before = shell("find . -path ./target -prune -o -print | sort");
        // Some reasons end in the archive library's own words, so just the known beginning is
        // compared.
        EXPECT_EQ(extract("target").substr(0, strlen(reason)), reason) << making;
        EXPECT_EQ(shell("find . -path ./target -prune -o -print | sort"), before) << making;
    }

    // A link in a file's own place is replaced, not followed.
    shell("bsdtar --format zip -cf a.zip x; ln -s ../outside/x target/x");
    EXPECT_EQ(extract("target"), "");
    // This builds on the folders that the last case left. Had the link been followed, ls would
    // print x in the outside folder.
    EXPECT_EQ(shell("ls outside; cmp x target/x"), "");
}

TEST_F(Archives, ADebianPackageSaysWhatDpkgReads)
{
    shell("mkdir -p p/DEBIAN; chmod 755 p/DEBIAN");
    // The last line starts with a space and so continues the description. A reader that took it
    // for a field would report "other" as the name. The version has an epoch and a tilde, which
    // must be kept as they are.
    write("p/DEBIAN/control",
          "Package: foo\nVersion: 1:2.0~rc1-3\nArchitecture: all\nMaintainer: M <m@example.org>\n"
          "Description: text\n Package: other\n");
    for (const QString compression : {"gzip", "xz", "zstd", "none"}) {
        shell("dpkg-deb -Z" + compression + " -b p foo.deb");
        const auto list = installerInfoList(InstallerInfo(folder.filePath("foo.deb")));
        ASSERT_EQ(list.installer_info_list_size(), 1) << compression.toStdString();
        EXPECT_EQ(list.installer_info_list(0).unique_identifier(),
                  shell("dpkg-deb -f foo.deb Package"));
        EXPECT_EQ(list.installer_info_list(0).pkg_name(), "foo");
        EXPECT_EQ(list.installer_info_list(0).version(), shell("dpkg-deb -f foo.deb Version"));
    }
    // foo.msi is a whole Debian package under another suffix. In foo.deb, control.tar begins at
    // byte 132, after the 8 bytes of the ar header, 64 for debian-binary and 60 for its own entry,
    // so a cut at 700 falls inside it. Such files and a missing one give an empty list.
    shell("cp foo.deb foo.msi; truncate -s 700 foo.deb");
    for (const char* name : {"foo.msi", "foo.deb", "missing.deb"})
        EXPECT_EQ(described(installerInfoList(InstallerInfo(folder.filePath(name)))), "") << name;
}

TEST_F(Archives, AFlatPackageNamesItsComponents)
{
    shell("mkdir a.pkg ü.pkg huge.pkg bomb.pkg; truncate -s 65M huge.pkg/PackageInfo");
    write(
        "a.pkg/PackageInfo",
        R"(<?xml version="1.0"?><pkg-info identifier="org.a" version="1.2"><payload/></pkg-info>)");
    write("ü.pkg/PackageInfo", R"(<pkg-info identifier="org.b"/>)");
    // Entities that unfold into nothing, a million million times.
    QByteArray entities = R"(<!ENTITY a "">)";
    // Each entity names the one before it ten times: b unfolds into 10 times a, c into 100, and m,
    // twelve steps after a, into 10 to the power of 12.
    for (char name = 'b'; name <= 'm'; ++name)
        entities += "<!ENTITY " + QByteArray(1, name) + " \"" +
                    ('&' + QByteArray(1, char(name - 1)) + ';').repeated(10) + "\">";
    write("bomb.pkg/PackageInfo", "<!DOCTYPE x [" + entities + "]><x>&m;<pkg-info/></x>");
    shell("bsdtar --format xar -cf flat.pkg a.pkg bomb.pkg huge.pkg ü.pkg");
    // Four components are packed. The one with 65 MiB of PackageInfo is left out here already,
    // while the one with the entities is still returned as text and drops out when it is parsed.
    EXPECT_EQ(readPackageInfo(folder.filePath("flat.pkg")).size(), 3);
    EXPECT_EQ(described(readPkgInstallerInfo(folder.filePath("flat.pkg"))),
              R"(installer_info_list { unique_identifier: "org.a" version: "1.2" } )"
              R"(installer_info_list { unique_identifier: "org.b" version: "" })");
    // A bare PackageInfo is no archive, so it gives an empty list although its text is valid.
    EXPECT_EQ(described(readPkgInstallerInfo(folder.filePath("a.pkg/PackageInfo"))), "");
}
