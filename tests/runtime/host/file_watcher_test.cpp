/*
 * Watches one file in a temporary folder through creation, quick rewrites, replacement by rename
 * and removal, and counts the callbacks. calls is what the watcher reported and seen what the test
 * expects so far, so each step has to settle its call before the next one begins.
 */
#include "runtime/host/file_watcher.h"

#include "support/wait_for.h"

#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

class FileWatching : public testing::Test {
protected:
    void write(const QString& name, const char* text)
    {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text);
    }
    // True when exactly one more call comes.
    bool calledOnceMore()
    {
        // Raises the expected count even if the wait fails. Once it is reached, another 200 pass
        // without a further call, which rules out a second report of the same change.
        const int expected = ++seen;
        return waitFor([&] { return calls >= expected; }) &&
               !waitFor([&] { return calls > expected; }, 200);
    }

    QTemporaryDir folder;
    QObject parent;
    int calls = 0;
    int seen = 0;
};

} // namespace

TEST_F(FileWatching, FollowsAFileThatComesGoesAndIsReplaced)
{
    new FileWatcher(&parent, folder.filePath("watched"), [this] { ++calls; });
    // The first call comes from within the constructor, although the file doesn't exist yet.
    EXPECT_EQ(calls, ++seen);
    write("watched", "1");
    EXPECT_TRUE(calledOnceMore());
    // Five rewrites in a row are reported as a single change.
    for (int i = 0; i < 5; ++i)
        write("watched", "2");
    EXPECT_TRUE(calledOnceMore());
    write("new", "3");
    QFile reader(folder.filePath("watched")); // the old file lives on until it is closed
    ASSERT_TRUE(reader.open(QIODevice::ReadOnly));
    ASSERT_EQ(rename(folder.filePath("new").toUtf8(), folder.filePath("watched").toUtf8()), 0);
    EXPECT_TRUE(calledOnceMore());
    write("watched", "4"); // still followed after the replacement
    EXPECT_TRUE(calledOnceMore());
    QFile::remove(folder.filePath("watched"));
    EXPECT_TRUE(calledOnceMore());
}

TEST_F(FileWatching, NeverCallsWithoutAFolderToWatch)
{
    new FileWatcher(&parent, folder.filePath("missing/watched"), [this] { ++calls; });
    EXPECT_EQ(calls, 0);
}
