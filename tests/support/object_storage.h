// Object storage for tests of the fileset service, and a store to mirror into it.
//
//     ObjectStorage storage;      // Swift, see tools/s3
//     Relay relay(storage.settings);
//     relay.setRule({{"match", "partNumber=2"}, {"status", 403}});
//     S3Client client(relay.settings);
#pragma once

#include "filesets/store/container_reader.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/store_files.h"
#include "runtime/host/files.h"
#include "runtime/paths.h"
#include "runtime/process/process_executor.h"
#include "support/locations.h"
#include "support/wait_for.h"
#include "ztxfilesets/s3_connection.h"

#include <QJsonDocument>
#include <QJsonObject>
#include <QSaveFile>
#include <QSettings>
#include <QTemporaryDir>
#include <QUrl>

#include <gtest/gtest.h>

#include <random>

#include "zephtor/zt_gpb/HttpsFilesets.pb.h"

// A tool that is given a folder, and writes a file there when it is ready.
class ToolInFolder {
public:
    // The tool gets the folder as its first argument and the others after it. Derived constructors
    // can read the ready file at once, because this one returns only when it exists.
    ToolInFolder(const QString& tool, const QStringList& arguments, const QString& readyFile)
    {
        // What the tool prints shows up in the test's own output.
        m_process.setProcessChannelMode(QProcess::ForwardedChannels);
        m_process.start(sourcePath(tool), QStringList(folder.path()) + arguments);
        // The wait also ends when the tool has exited, so a failed start needn't take the full 110
        // seconds. Only the file decides afterwards whether it is ready.
        const auto isReady = [&] { return QFile::exists(folder.filePath(readyFile)); };
        (void)waitFor([&] { return isReady() || m_process.state() == QProcess::NotRunning; },
                      110'000);
        // The destructor doesn't run after this, but that of m_process does, and it kills a tool
        // that is still running.
        if (!isReady())
            throw std::runtime_error(tool.toStdString() + " does not start");
    }
    ~ToolInFolder()
    {
        m_process.kill();
        m_process.waitForFinished();
    }

    // Declared before m_process and so destroyed after it: the folder is removed when the tool no
    // longer runs.
    const QTemporaryDir folder;

private:
    QProcess m_process;
};

// The variables stay set for the rest of the test program, and processes started later inherit
// them.
inline void exportSettings(const S3Settings& settings)
{
    qputenv("S3_ENDPOINT_URL", settings.endpoint.c_str());
    qputenv("S3_BUCKET_NAME", settings.bucket.c_str());
    qputenv("S3_ACCESS_KEY", settings.accessKey.c_str());
    qputenv("S3_SECRET_KEY", settings.secretKey.c_str());
}

class ObjectStorage : public ToolInFolder {
public:
    explicit ObjectStorage(const QStringList& port = {})
        : ToolInFolder("tools/s3", port, "settings")
    {
        const QSettings file(folder.filePath("settings"), QSettings::IniFormat);
        const auto value = [&](const char* name) {
            return file.value(name).toString().toStdString();
        };
        // The order is that of the fields in S3Settings: endpoint, access key, secret key, bucket.
        // All are strings, so a swapped pair would still compile.
        settings = {value("S3_ENDPOINT_URL"), value("S3_ACCESS_KEY"), value("S3_SECRET_KEY"),
                    value("S3_BUCKET_NAME")};
    }

    S3Settings settings;
};

// See tools/s3-relay.
class Relay : public ToolInFolder {
public:
    explicit Relay(const S3Settings& behind, const QStringList& pem = {})
        : ToolInFolder("tools/s3-relay",
                       QStringList(QString::number(QUrl(behind.endpoint.c_str()).port())) + pem,
                       "port"),
          settings(behind)
    {
        settings.endpoint =
            "http://127.0.0.1:" + readFileContents(folder.filePath("port")).toStdString();
    }

    void setRule(const QJsonObject& rule)
    {
        // The commit renames the finished file into place, so the relay can't read half a rule.
        // There is one file, so a new rule replaces the one before.
        QSaveFile file(folder.filePath("rule.json"));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(QJsonDocument(rule).toJson()) &&
                    file.commit());
    }
    void removeRule() { QFile::remove(folder.filePath("rule.json")); }

    // Gives the matching lines in the order of the log. The pattern is a regular expression that
    // may match anywhere in a line, so "partNumber=2" also finds "partNumber=20".
    QStringList requests(const QString& pattern) const
    {
        return QString(readFileContents(folder.filePath("requests")))
            .split('\n', Qt::SkipEmptyParts)
            .filter(QRegularExpression(pattern));
    }
    // Called before a step, it leaves only that step's requests to be counted.
    void forgetRequests() { QFile::remove(folder.filePath("requests")); }

    S3Settings settings;
};

// Bytes that don't compress; the same for the same seed.
inline QByteArray noise(qsizetype size, unsigned seed)
{
    std::mt19937_64 random(seed);
    // Rounded up to whole words and then cut: 20 bytes take 3 words, of which 24 bytes the first
    // 20 are used. The extra word also covers a size of 0.
    std::vector<quint64> words(size / 8 + 1);
    std::generate(words.begin(), words.end(), random);
    return {reinterpret_cast<const char*>(words.data()), size};
}

using FileContents = QMap<quint32, QByteArray>; // data forks by file id

inline void writeStoreFile(const QString& path, const QByteArray& content)
{
    QDir().mkpath(QFileInfo(path).path());
    QSaveFile file(path);
    // A failed ASSERT_TRUE leaves only this function. The caller carries on, with the failure
    // recorded.
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(content) == content.size() &&
                file.commit());
}

// The kind 'D' is the data fork. The path depends on serverPaths(), so the server's paths must be
// set first.
inline QString forkInStore(quint32 id, char kind = 'D')
{
    return filesetRevisionZtdPath(serverPaths().dataFolder, id, kind);
}

inline QString containerInStore(quint32 revision)
{
    return filesetsZtFolderPath(serverPaths().dataFolder, revision);
}

inline void publishContainer(quint32 revision, quint32 version, const ContainerRecords& records)
{
    QDir().mkpath(filesetsFolderPath(serverPaths().dataFolder));
    QSaveFile file(containerInStore(revision));
    // If writing fails, the commit isn't reached and an earlier container stays as it was. The
    // version in the header is what device::download() compares later.
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) &&
                writeFilesetContainer(file, {.revisionId = revision, .revisionVersion = version},
                                      {}, records) &&
                file.commit());
}

// Leaves the store as a model update does.
inline void publishRevision(quint32 revision, quint32 version, const FileContents& files)
{
    ContainerRecords records;
    for (const auto& [id, content] : files.asKeyValueRange()) {
        // Content "abc" under id 7 becomes a file named "7" with a size of 3 and the checksum of
        // these bytes. No folders are recorded.
        DB_File& file = records.files.emplace_back();
        file.id = id;
        file.name = QString::number(id);
        file.data_fork_size = content.size();
        // updateCrc32 continues from the value it is given, so each file starts again at 0.
        quint32 crc = 0;
        updateCrc32(crc, content);
        file.crc_data_fork = crc;
        writeStoreFile(forkInStore(id), content);
    }
    // Comes after the loop, when the forks that the container lists have been written.
    publishContainer(revision, version, records);
}

// What a device does with its addresses, by programs that aren't ours.
namespace device {

inline QByteArray output(const QString& program, const QStringList& arguments,
                         const QByteArray& input = {})
{
    const ProcessOutcome outcome = runProcess({program, arguments, 60'000, input});
    // A failure is recorded but doesn't throw, so callers go on with whatever was printed.
    EXPECT_TRUE(outcome.succeeded()) << program.toStdString() << outcome.errorOutput.toStdString();
    return outcome.output;
}

inline QByteArray fetch(const std::string& url)
{
    // With -f an HTTP error makes curl fail instead of passing the error page off as content.
    // Proxies from the environment are bypassed.
    return output("curl", {"-fsS", "--noproxy", "*", url.c_str()});
}

inline QByteArray unpack(const QByteArray& frame)
{
    // Empty input stays empty, as it holds no frame that zstd could read.
    return frame.isEmpty() ? frame : output("zstd", {"-dc"}, frame);
}

// The files that the container in the bucket lists, cut out of the data objects by the index.
inline FileContents download(const gpb_https_filesets::RevisionMetadata& revision)
{
    EXPECT_EQ(revision.status(), gpb_https_filesets::Success);
    gpb_https_filesets::Index index;
    // Without an index address the index stays empty, and the next check then demands that there
    // are no data objects either.
    if (!revision.index_url().empty()) {
        EXPECT_TRUE(index.ParseFromString(unpack(fetch(revision.index_url())).toStdString()));
    }
    EXPECT_EQ(size_t(index.entries_size()), revision.data_url().size());
    FileContents frames;
    for (const auto& object : index.entries()) {
        const QByteArray data = fetch(revision.data_url().at(object.data_suffix()));
        // Files lie in an object without gaps, each with its data fork before its resource fork.
        // With 100 + 20 bytes for the first file, the data of the second begins at 120. At the end
        // the position must equal the object's size, or index and object disagree.
        quint64 position = 0;
        for (const auto& file : object.entries()) {
            frames[file.file_id()] = data.mid(position, file.compressed_data_size());
            position += file.compressed_data_size() + file.compressed_resource_size();
        }
        EXPECT_EQ(position, quint64(data.size()));
    }

    const QTemporaryDir folder;
    FilesetContainerDescriptor container{revision.revision_id(), folder.filePath("container")};
    writeStoreFile(container.path, unpack(fetch(revision.fileset_container_url())));
    FilesetContainerDescriptor stored{revision.revision_id(),
                                      containerInStore(revision.revision_id())};
    // Both headers have to be read before their versions can be compared.
    readFilesetContainerHeader(container);
    readFilesetContainerHeader(stored);
    // A store that is ahead, such as version 5 against 4 in the bucket, may differ from what was
    // downloaded. Otherwise both containers must be equal byte for byte.
    const bool isDraft = stored.header.revisionVersion > container.header.revisionVersion;
    EXPECT_TRUE(isDraft || readFileContents(container.path) == readFileContents(stored.path));
    FileContents files;
    // The container decides what is returned: a frame that it doesn't list is ignored, and a
    // listed file without a frame fails the test and comes out empty.
    for (const FilesetContainerFileEntry& file : readFilesetContainerFiles(container).entries) {
        EXPECT_TRUE(frames.contains(file.id)) << file.id;
        files[file.id] = unpack(frames[file.id]);
    }
    return files;
}

} // namespace device
