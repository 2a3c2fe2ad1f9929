/*
 * Creates files, folders and links in a temporary folder and checks what ZTFileMetadata reads from
 * them, then carries access lists from one path to another with captureAcl and applyAcl. The
 * system's own setfacl and getfacl prepare and judge the lists, so reading and writing are not
 * merely checked against each other. These tools and a user and group named daemon must exist on
 * the machine.
 */
#include "runtime/host/file_metadata.h"

#include "runtime/process/process_executor.h"

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <sys/stat.h>
#include <unistd.h>

namespace {

class FileMetadata : public testing::Test {
protected:
    // Gives the full path. The default content is the five bytes that DescribesThePathItself
    // expects as size.
    QString makeFile(const char* name, const QByteArray& content = "12345")
    {
        QFile file(m_folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
        return file.fileName();
    }

    QString makeFolder(const char* name)
    {
        EXPECT_TRUE(QDir(m_folder.path()).mkdir(name));
        return m_folder.filePath(name);
    }

    // Returns nothing because the ASSERT macros can only be used in void functions.
    static void setfacl(const char* entry, const QString& path)
    {
        QByteArray output;
        int exitCode = -1;
        ASSERT_TRUE(runProcess("setfacl", {"-m", entry, path}, 20000, output, &exitCode));
        ASSERT_EQ(exitCode, 0) << entry;
    }

    // The options leave out the header with the file name and the remarks on effective rights, so
    // the output of two paths can be compared directly.
    static QByteArray getfacl(const QString& path)
    {
        QByteArray output;
        int exitCode = -1;
        EXPECT_TRUE(runProcess("getfacl", {"-cEp", path}, 20000, output, &exitCode));
        EXPECT_EQ(exitCode, 0);
        return output.trimmed();
    }

    const QTemporaryDir m_folder;
};

TEST_F(FileMetadata, DescribesThePathItself)
{
    const QString file = makeFile("file");
    const QString link = m_folder.filePath("link");
    ASSERT_TRUE(QFile::link(file, link));

    ZTFileMetadata ofFile(file);
    ofFile.readStat();
    EXPECT_TRUE(ofFile.exists && !ofFile.isDirectory && !ofFile.isSymlink);
    EXPECT_EQ(ofFile.size, 5);
    EXPECT_EQ(ofFile.ownerId, getuid());

    // The size the file system reports for a folder is not passed on; it is 0.
    ZTFileMetadata ofFolder(m_folder.path());
    ofFolder.readStat();
    EXPECT_TRUE(ofFolder.isDirectory);
    EXPECT_EQ(ofFolder.size, 0);

    // The link is described and not the file behind it. Its size is the byte length of the path it
    // holds, hence the UTF-8 form.
    ZTFileMetadata ofLink(link);
    ofLink.readStat();
    EXPECT_TRUE(ofLink.isSymlink);
    EXPECT_EQ(ofLink.size, file.toUtf8().size());

    ZTFileMetadata ofNothing(m_folder.filePath("nothing"));
    ofNothing.readStat();
    EXPECT_FALSE(ofNothing.exists);
}

TEST_F(FileMetadata, CapturedListGoesOntoAnotherFile)
{
    const QString source = makeFile("source");
    // The list mixes entries by name with the bare id 54321, and sets the mask and the rights of
    // others, so that more than the named entries has to be carried over.
    setfacl("u:daemon:rw,u:54321:r,g:daemon:r,m::rw,o::-", source);
    const QString target = makeFile("target");
    ASSERT_TRUE(ZTFileMetadata(target).applyAcl(ZTFileMetadata(source).captureAcl()));
    EXPECT_EQ(getfacl(target), getfacl(source));
    EXPECT_TRUE(getfacl(target).contains("user:daemon:rw-"));
    EXPECT_TRUE(getfacl(target).contains("user:54321:r--"));
}

TEST_F(FileMetadata, FoldersKeepWhatTheirFilesInherit)
{
    const QString source = makeFolder("source");
    // Entries with d: are the defaults that new files in the folder inherit. They are kept apart
    // from the folder's own list, and both have to arrive.
    setfacl("u:daemon:rwx,d:u:daemon:rx,d:g::-", source);
    const QString target = makeFolder("target");
    ASSERT_TRUE(ZTFileMetadata(target).applyAcl(ZTFileMetadata(source).captureAcl()));
    EXPECT_EQ(getfacl(target), getfacl(source));
    EXPECT_TRUE(getfacl(target).contains("default:user:daemon:r-x"));

    // An empty list is an order to remove: the named entries go, the inherited ones included.
    ASSERT_TRUE(ZTFileMetadata(target).applyAcl({}));
    EXPECT_FALSE(getfacl(target).contains("daemon")) << getfacl(target).constData();
}

// Since the plain mode is not reported as a list, an empty result means that nothing beyond it is
// set.
TEST_F(FileMetadata, PermissionBitsAloneAreNoList)
{
    EXPECT_TRUE(ZTFileMetadata(makeFile("file")).captureAcl().isEmpty());
    EXPECT_TRUE(ZTFileMetadata(makeFolder("folder")).captureAcl().isEmpty());
}

TEST_F(FileMetadata, NamesAreLookedUpOnThisMachine)
{
    const QString path = makeFile("file");
    setfacl("u:daemon:rw", path);
    FileAcl list = ZTFileMetadata(path).captureAcl();
    // The entry keeps its name but gets a foreign id. The target must end up with daemon, so the
    // name wins over the number.
    for (FileAclEntry& entry : list.entries) {
        if (entry.name == "daemon")
            entry[FileAclEntry::UserId] = 54321; // as on another machine
    }
    const QString target = makeFile("target");
    ASSERT_TRUE(ZTFileMetadata(target).applyAcl(list));
    EXPECT_TRUE(getfacl(target).contains("user:daemon:rw-"));
}

TEST_F(FileMetadata, MaskIsComputedWhereItIsMissing)
{
    const QString path = makeFile("file");
    setfacl("u:daemon:rw", path);
    FileAcl list = ZTFileMetadata(path).captureAcl();
    // With the mask entry taken out, applyAcl has to work one out. It must let through the rw- of
    // daemon, or that entry would have no full effect.
    list.entries.removeIf(
        [](const FileAclEntry& entry) { return entry[FileAclEntry::TagType] == 16; });
    const QString target = makeFile("target");
    ASSERT_TRUE(ZTFileMetadata(target).applyAcl(list));
    EXPECT_TRUE(getfacl(target).contains("mask::rw-"));
}

TEST_F(FileMetadata, RefusesWhatItCannotWrite)
{
    const QString path = makeFile("file");
    const QString link = m_folder.filePath("link");
    ASSERT_TRUE(QFile::link(path, link));
    setfacl("u:daemon:rw", path);
    const QByteArray before = getfacl(path);

    // Three refusals: a list in which a single entry has another platform, a link, and a missing
    // path. The list is otherwise the file's own, and the final comparison shows that no part of a
    // refused list was written.
    FileAcl foreign = ZTFileMetadata(path).captureAcl();
    foreign.entries[0][FileAclEntry::SourcePlatform] = 2;
    EXPECT_FALSE(ZTFileMetadata(path).applyAcl(foreign));
    EXPECT_FALSE(ZTFileMetadata(link).applyAcl({})); // the file behind the link isn't touched
    EXPECT_FALSE(ZTFileMetadata(m_folder.filePath("nothing")).applyAcl({}));
    EXPECT_EQ(getfacl(path), before);
}

} // namespace
