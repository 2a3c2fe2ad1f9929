// A mistake in a model table stops the build with the place of its row.

#include "support/locations.h"

#include <QProcess>
#include <QTemporaryDir>

#include <gtest/gtest.h>

// Each case writes a small table, runs the generator on it as a separate process, and expects a
// failing exit code and a message that begins with the table's path and the row.
TEST(GenerateModel, NamesTheBrokenRow)
{
    QTemporaryDir folder;
    const QString table = folder.filePath("broken.model");

    struct Case {
        const char* rows;
        const char* complaint; // after the path of the table
    };
    // Rows count from 1 and include comments and blank lines, so the second size in the third case
    // is on row 5. Names clash by what they lead to: _size collides with size, and has_a with the
    // presence check of a.
    const Case cases[] = {
        {"class ZTIA ZTIBaseClass\nfield size int32 has\n", ":2: error: unknown kind"},
        {"class ZTIA ZTIBaseClass\nfield size int64\n", ":2: error: expected: field"},
        {"# sizes\n\nclass ZTIA ZTIBaseClass\nfield size int64 -\nfield _size int64 -\n",
         ":5: error: ZTIA already has size"},
        {"class ZTIA ZTIBaseClass\nfield has_a bool -\nfield a bool has\n",
         ":3: error: ZTIA already"},
        {"class ZTIA ZTIB\n", ":1: error: ZTIA has no sound line of base classes"},
        {"class ZTIA ZTIBaseClass\nfield b object - ZTIB\n", ":2: error: unknown class ZTIB"},
        {"class ZTIA ZTIBaseClass\nfield kind enum -\n  value 1 One one\n  value 1 Two two\n",
         ":4: error: kind has 1 or Two twice"},
        {"class ZTIA ZTIBaseClass\nfield kind enum -\n  value 1 One one\n  value \"2\" Two two\n",
         ":4: error: kind mixes codes"},
        {"class ZTIA ZTIBaseClass\nfeild size int64 has\n", ":2: error: \"feild\""},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.rows);
        QFile file(table);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly | QIODevice::Truncate));
        file.write(c.rows);
        // Closing writes out the buffered rows before the other process reads them.
        file.close();

        QProcess generator;
        generator.start("/usr/bin/python3", {sourcePath("core/inventory/generate_model.py"),
                                             folder.filePath("out"), table});
        // This is also false when the program could not be started, so a missing interpreter does
        // not pass for a refused table.
        ASSERT_TRUE(generator.waitForFinished());
        EXPECT_NE(generator.exitCode(), 0);
        const QByteArray output = generator.readAllStandardError();
        // Only the beginning is compared: the wording may go on, but nothing, such as a Python
        // traceback, may come before it.
        EXPECT_TRUE(output.startsWith((table + c.complaint).toUtf8())) << output.toStdString();
    }
}
