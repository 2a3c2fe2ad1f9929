// Consoles build filesets on a running admin server process.
#include "admindb/locks.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/store_files.h"
#include "filesets/store/work_copies.h"
#include "proto/messages.h"
#include "runtime/db/database_mgr.h"
#include "runtime/db/transaction.h"
#include "runtime/host/files.h"
#include "runtime/text.h"
#include "support/change_feed.h"
#include "support/filesets.h"
#include "support/model_update.h"
#include "support/workshop.h"
#include "transport/frame.h"
#include "ztconsole/transfers.h"

#include <QBuffer>
#include <QtEndian>

#include <gmock/gmock.h>

#include <thread>

#include <fcntl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace admin_result;
using namespace gpb_server;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Starts at zero and lets updateCrc32 carry the value on. The upload tests give it all bytes up to
// the end of a chunk, so their checksums cover the fork from its first byte.
quint32 crcOf(const QByteArray& bytes)
{
    quint32 crc = 0;
    updateCrc32(crc, bytes);
    return crc;
}

// With i * 7 alone the pattern would repeat every 256 bytes, and a chunk misplaced by such a
// distance would go unnoticed. The i / 251 shifts it: byte 0 is 0, but byte 256 is 1792 + 1, which
// is 1 in a char.
QByteArray someBytes(qsizetype size)
{
    QByteArray bytes(size, 0);
    for (qsizetype i = 0; i < size; ++i)
        bytes[i] = char(i * 7 + i / 251);
    return bytes;
}

// Knows nothing of the server's own description of the format.
struct ContainerParts {
    struct Record {
        QByteArray fixed;
        QByteArray descriptor;
        // Numbers are big-endian, and the offset counts bytes from the start of the record. It
        // isn't checked, so four bytes from there have to lie within the fixed part.
        quint32 word(int offset) const { return qFromBigEndian<quint32>(fixed.data() + offset); }
    };

    // The first 60 bytes are the header. The property list follows at once with the length in word
    // 44, and word 32 says where the records begin. Words 24 and 28 count the files and the
    // folders, which come in this order. Reading has to end exactly at the last byte.
    explicit ContainerParts(const QByteArray& bytes) : header{bytes.left(60), {}}
    {
        EXPECT_EQ(bytes.left(4) + bytes.mid(56, 4), "ZTumZTum");
        properties = parsePlist(bytes.mid(60, header.word(44))).values;
        qsizetype at = header.word(32);
        // Takes one record and moves on to the next. A record is its fixed part, the name in
        // UTF-16 and the descriptor, and word 4 holds the sum. A file named "check" without a
        // descriptor has 116 + 10 + 0 = 126 bytes.
        const auto take = [&](QMap<QString, Record>& records, int size, int descriptorLengthAt) {
            Record record{bytes.mid(at, size), {}};
            // The tag stands at the start and eight bytes before the end of the fixed part, which
            // also confirms the size. A failure leaves just this lambda and not the constructor.
            ASSERT_EQ(record.fixed.left(4) + record.fixed.mid(size - 8, 4), "ZTfsZTfs");
            // The length of the name, in bytes, is the last word of the fixed part: at 112 for a
            // file and at 80 for a folder.
            const quint32 nameLength = record.word(size - 4);
            record.descriptor = bytes.mid(at + size + nameLength, record.word(descriptorLengthAt));
            EXPECT_EQ(record.word(4), size + nameLength + record.descriptor.size());
            // The name is the key, without its folder, so two records with the same name would
            // replace one another. The trees in the tests have to avoid that.
            records.insert(
                QStringDecoder(QStringDecoder::Utf16BE)(bytes.mid(at + size, nameLength)), record);
            at += record.word(4);
        };
        for (quint32 i = 0; i < header.word(24); ++i)
            take(files, 116, 84);
        for (quint32 i = 0; i < header.word(28); ++i)
            take(folders, 84, 52);
        EXPECT_EQ(at, bytes.size());
    }

    Record header;
    QVariantMap properties;
    QMap<QString, Record> files;
    QMap<QString, Record> folders;
};

} // namespace

TEST(Filesets, AConsoleBuildsEditsDuplicatesAndDeletesOne)
{
    if (!inOwnFolders(Network::Own))
        return;
    Workshop shop;
    TestDatabase& database = shop.database;
    const quint32 app = shop.app, later = makeRevision(database, app);
    const quint32 library = makeFileset(database, "Library");
    // This file in the first revision is the control: expectDone looks after each step whether
    // that revision still holds it and nothing else.
    const quint32 kept = shop.create(app, TestTree({"App/bin/kept"}))["App/bin/kept"];
    ASSERT_EQ(upload(*shop.console, kept, "of the first revision"), kDone);

    // Opened after the preparations, so that the first packet expected from it is that of the tree
    // created below.
    ChangeFeed feed(shop.server);
    // What has to hold after each successful change: packets of these types in this order and
    // without an error, exactly one record, sums of the revisions that agree with their files, and
    // an untouched first revision.
    const auto expectDone = [&](const QList<int>& types) {
        SCOPED_TRACE(types.last());
        QList<int> announced;
        for (const ChangePacket& packet : feed.packets(size_t(types.size()))) {
            announced.append(packet.change_type());
            EXPECT_EQ(packet.request_result(), 0u);
        }
        EXPECT_EQ(announced, types);
        // A duplication's last reply may overtake its record.
        QStringList records;
        // Records are collected over the tries, since one call may return nothing yet. Exactly one
        // has to have come in the end.
        EXPECT_TRUE(waitFor([&] { return !(records += feed.records()).isEmpty(); }));
        EXPECT_EQ(records.size(), 1);
        EXPECT_TRUE(revisionsAddUp(database));
        EXPECT_THAT(filesOf(database, app), ElementsAre("App/bin/kept"));
    };
    const auto step = [&](AdminRequestType code, const QList<quint64>& fields,
                          const QByteArray& data, const QList<int>& types) {
        EXPECT_EQ(resultOf(shop.console->ask(code, fields, data)), kDone) << code;
        expectDone(types);
    };

    // Quotes and a backslash test the escaping on the way to the database. The last character
    // takes two UTF-16 units, so a name counted in characters would get a wrong length in the
    // container.
    const QString odd = QString::fromUtf8("it's \"a\\b\" 😀");
    TestTree tree({"App/bin/" + odd, "App/check", "New/bin/extra"});
    // The attributes get different values, so that two fields swapped on the way into the
    // container show up in the comparison below.
    DB_File& described = tree.file("App/bin/" + odd);
    described.creation_date = 11;
    described.modification_date = 12;
    described.mac_file_type = 13;
    described.mac_creator = 14;
    // The container has no negative numbers: -2 comes back as 4294967294.
    described.unix_owner_id = -2;
    described.unix_group_id = 15;
    described.file_flags = 16;
    described.zephtor_bits = 17;
    described.sd = "odd";
    const Ids ids = shop.create(later, tree);
    const quint32 tool = ids["App/bin/" + odd];
    expectDone({71});

    const QByteArray data = someBytes(700'000);
    // The result is dropped, so that the next call names just the revisions that the three uploads
    // have touched.
    takeModified(database);
    EXPECT_EQ(upload(*shop.console, tool, data), kDone);
    EXPECT_EQ(upload(*shop.console, tool, "icon", kResourceFork), kDone);
    EXPECT_EQ(upload(*shop.console, ids["App/check"], "exit 0"), kDone);
    EXPECT_THAT(takeModified(database), ElementsAre(later));
    EXPECT_EQ(shop.download(tool), data);

    // The name among these properties is meant to lose: the container below still has to call the
    // fileset "App", while the priority of 3 is taken over.
    step(ZTS_SET_FILESET_PROPERTIES, {app, later},
         propertiesWithScripts({{ScriptKind::Requirements, {ids["App/check"]}}},
                               {{"priority", 3}, {"name", "not the fileset's"}}),
         {74});
    FilesetDependencies needs;
    needs.mutable_filesetandrevisionid()->set_filesetid(app);
    needs.mutable_filesetandrevisionid()->set_revisionid(later);
    needs.add_dependencies()->set_filesetid(library);
    needs.mutable_dependencies(0)->set_revisionid(0);
    step(ZTS_SET_FILESET_DEPENDENCIES, {app}, serializeToByteArray(needs), {38});
    step(ZTS_SET_MULTI_FILE_MODE, {ids["App"], 0755, 0, 0, later, app}, {}, {74, 84});
    step(ZTS_SET_FOLDER_ATTRIBUTES, {ids["App/bin"], 21, 22, 0750, 0, 23}, someAcl(), {83});
    // From here on the tree changes shape. The move puts check into App/bin, and the merge below
    // brings New/bin/extra into the bin folder that App has already. That gives the three paths
    // expected further down.
    step(ZTS_MOVE_FILES, {ids["App/bin"]}, keyList({ids["App/check"]}), {97});
    step(ZTS_MERGE_FOLDER_TO_FOLDER, {ids["New"], ids["App"], later, later}, {}, {78, 74, 72});
    step(ZTS_COMPLETE_BATCH_FILESET, {app, 0, later}, {}, {59});
    const QStringList files{"App/bin/check", "App/bin/extra", "App/bin/" + odd};
    EXPECT_EQ(filesOf(database, later), files);

    // Sets a version that no other number in the header has, so that it can be recognised there.
    database.run(fillText("UPDATE admin.fileset_revision SET version = 8 WHERE id = %1", later));
    ContainerParts container(shop.download(later, kContainer));
    // Lists the words from one offset to another, both included: 4 to 52 gives 13 words and 8 to
    // 104 gives 25.
    const auto words = [](const ContainerParts::Record& record, int from, int to) {
        QList<quint32> list;
        for (int offset = from; offset <= to; offset += 4)
            list.append(record.word(offset));
        return list;
    };
    const quint32 length = container.header.word(44);
    // The fifth and the two following values are words 20, 24 and 28: the last two count three
    // files and three folders. Word 32 has to be 60 + length, since the records follow the
    // property list directly.
    EXPECT_THAT(words(container.header, 4, 52),
                ElementsAre(1, 76, later, 8, 76, 3, 3, 60 + length, 0, 0, length, app, 0));
    EXPECT_EQ(container.properties["name"], "App");
    EXPECT_EQ(container.properties["subType"], 17);
    EXPECT_EQ(container.properties["priority"], 3);
    // A QMap sorts its keys, so this compares which names there are and not their order in the
    // container.
    ASSERT_THAT(container.files.keys(), ElementsAre("check", "extra", odd));
    // The fork lengths stand at 28 and 36, as 700,000 bytes of data and the 4 of "icon". Word 84
    // is 3, the length of the descriptor "odd".
    EXPECT_THAT(words(container.files[odd], 8, 104),
                ElementsAre(tool, ids["App/bin"], 11, 12, 0, 700'000, 0, 4, 13, 14, crcOf(data),
                            crcOf("icon"), 4294967294, 15, 0755, 0, 16, 17, 0, 3, 0, 0, 0, 0, 0));
    EXPECT_EQ(container.files[odd].descriptor, "odd");
    // The empty name is the root folder, which has a record of its own. That is why there are
    // three folders and not two.
    ASSERT_THAT(container.folders.keys(), ElementsAre("", "App", "bin"));
    EXPECT_THAT(words(container.folders["bin"], 8, 48),
                ElementsAre(ids["App/bin"], ids["App"], 0, 0, 21, 22, 0750, 0, 23, 0, 0));
    EXPECT_EQ(container.folders["bin"].descriptor, someAcl());
    EXPECT_EQ(shop.download(5, kContainer), "refused");
    EXPECT_EQ(shop.download(tool, 3), "refused");
    // Neither the containers nor the refused downloads may leave a file behind in the transfer
    // folder.
    EXPECT_THAT(QDir(serverPaths().transferFolder).entryList(QDir::Files), IsEmpty());

    const quint32 copy = makeFileset(database, "Copy");
    takeModified(database);
    const FilesetDuplication duplication = askForDuplicate(*shop.console, app, copy).value();
    expectDone({55});
    EXPECT_EQ(duplication.result(), kDone);
    EXPECT_GT(duplication.replies.size(), 2u);
    // 21 bytes are "of the first revision", 700,004 the data and the icon of the odd file, and 6
    // are "exit 0". The file extra was given no content and adds nothing.
    EXPECT_EQ(duplication.replies.back().bytes_copied(), 21 + 700'004 + 6);
    EXPECT_EQ(duplication.files.total_file_data_size(), 21 + 700'004 + 6);
    // The source has two revisions, so two new ones appear. The second is the counterpart of the
    // later revision.
    const QList<quint32> copies = takeModified(database);
    ASSERT_EQ(copies.size(), 2);
    EXPECT_EQ(filesOf(database, copies[1]), files);
    ASSERT_EQ(duplication.files.file_list(1).original_file_id(), tool);
    const quint32 toolCopy = duplication.files.file_list(1).copy_file_id();
    EXPECT_LT(toolCopy, duplication.files.file_list(2).copy_file_id());
    ContainerParts copied(shop.download(copies[1], kContainer));
    EXPECT_EQ(copied.properties["priority"], 3);
    EXPECT_EQ(copied.files[odd].descriptor, "odd");

    // From here the source is taken apart. The copy has to have files of its own: its list, its
    // data and its icon are checked after the originals are gone.
    step(ZTS_DELETE_FILE, {tool}, {}, {90});
    step(ZTS_DELETE_FOLDER, {ids["App"], app, later}, {}, {78});
    step(ZTS_DELETE_FILESET_REVISION, {app, later}, {}, {124});
    EXPECT_EQ(filesOf(database, copies[1]), files);
    EXPECT_EQ(shop.download(toolCopy), data);
    EXPECT_EQ(shop.download(toolCopy, kResourceFork), "icon");
    EXPECT_EQ(shop.download(duplication.files.file_list(3).copy_file_id()), "") << "extra";

    // Its content is lost, so that the duplicate would be no whole one.
    const quint32 failed = makeFileset(database, "Failed");
    // Takes away the resource fork of one copied file behind the server's back, so that the next
    // duplication meets a file it can't read.
    ASSERT_TRUE(QFile::remove(workCopyPath(toolCopy, 'R')));
    const QStringList workCopies = workFolderNames();
    const FilesetDuplication broken = askForDuplicate(*shop.console, copy, failed).value();
    // The error stands in the last reply but one, and the final reply has none. A console that
    // looks at the final reply alone would miss the failure.
    EXPECT_EQ(broken.replies.at(broken.replies.size() - 2).error(), -1);
    EXPECT_EQ(broken.replies.back().error(), 0);
    EXPECT_EQ(feed.packets(1).at(0).request_result(), quint32(-1));
    // A failed duplication has to undo everything: no files in the target and no new names in the
    // work folder.
    EXPECT_THAT(filesOf(database, failed), IsEmpty());
    EXPECT_EQ(workFolderNames(), workCopies);
    EXPECT_EQ(askForDuplicate(*shop.console, 5, failed).value().result(), kItemNotFound);
    // The copy has files already, so it can't be a target again. The fileset "Failed" stayed
    // empty, and with it the unknown source is what decides the line before.
    EXPECT_EQ(askForDuplicate(*shop.console, app, copy).value().result(), kItemExists);

    // The answer comes before the connection ends.
    EXPECT_EQ(resultOf(shop.console->ask(ZTS_FILESET_BATCH_CREATE_FILES_FOLDERS, {app, 0, 0, app},
                                         "no container")),
              kInvalidFilesetContainer);
    EXPECT_FALSE(shop.console->ask(ZTS_ADMIN_SERVER_STATUS));
}

TEST(Filesets, AnUploadOutlivesRefusedChunksAndItsConnection)
{
    if (!inOwnFolders(Network::Own))
        return;
    Workshop shop;
    const Ids ids = shop.create(shop.app, TestTree({"a.mobileconfig", "idle", "deleted"}));
    const quint32 id = ids["a.mobileconfig"];
    const QByteArray data = someBytes(3'000'000);
    const quint64 size = data.size();
    // The fields of one chunk: file, fork, size of the whole fork, start, length of the chunk, and
    // the checksum of everything up to the chunk's end rather than of the chunk alone.
    const auto fieldsOf = [&](quint32 fileId, quint64 from, quint64 to) {
        return QList<quint64>{fileId, 0, size, from, to - from, crcOf(data.first(to))};
    };
    // Sends the bytes between from and to. The changes falsify single fields, which are counted
    // from one: {{6, 1}} puts 1 in the place of the checksum.
    const auto send = [&](quint32 fileId, quint64 from, quint64 to,
                          const QMap<int, quint64>& changes = {}) {
        QList<quint64> fields = fieldsOf(fileId, from, to);
        for (const auto& [field, value] : changes.toStdMap())
            fields[field - 1] = value;
        return resultOf(
            shop.console->ask(ZTS_SEND_FILEFORK_DATA, fields, data.mid(from, to - from)));
    };
    const QByteArray work = adminWorkFolderPath(serverPaths().dataFolder).toUtf8();
    ASSERT_TRUE(makeAdminWorkFolder());
    // A file system of one megabyte over the work folder makes the disk run full at will. The
    // folder has to exist before something can be mounted on it.
    ASSERT_EQ(mount("small", work, "tmpfs", 0, "size=1m"), 0);

    // An upload has to begin at byte 0, and there is none yet that could go on at 1000. Neither
    // this nor the unknown file may leave anything in the work folder.
    EXPECT_EQ(send(id, 1000, 2000), kIllegalRequest);
    EXPECT_EQ(send(5, 0, 1000), kItemNotFound);
    EXPECT_THAT(workFolderNames(), IsEmpty());
    ASSERT_EQ(send(id, 0, 1000), kDone);
    EXPECT_EQ(send(id, 0, 1000), kDone) << "it begins anew";
    // Only 1000 bytes are there, so a chunk that starts at 2000 would leave a gap.
    EXPECT_EQ(send(id, 2000, 900'000), kIllegalRequest);
    EXPECT_EQ(send(id, 1000, 900'000, {{6, 1}}), kInvalidCrc);
    // Another fork, and in the next line another total size: a chunk has to agree with the upload
    // that it continues.
    EXPECT_EQ(send(id, 1000, 2000, {{2, 2}}), kIllegalRequest);
    EXPECT_EQ(send(id, 1000, 2000, {{3, 1500}}), kIllegalRequest);
    // This size lies just 1000 below the largest 64-bit number, so a sum with it can easily wrap
    // round and look small. It still has to be too much for the disk.
    EXPECT_EQ(send(id, 1000, 2000, {{3, ~0ull - 1000}}), kNoDiskSpace);
    EXPECT_EQ(send(id, 1000, 2'000'000), kNoDiskSpace);
    // After all these refusals the file has its first 1000 bytes and no more, also after the chunk
    // that ran out of space halfway. So the upload can go on at 1000.
    EXPECT_EQ(QFileInfo(work + '/' + workFolderNames().value(0)).size(), 1000);
    ASSERT_EQ(mount("small", work, "tmpfs", MS_REMOUNT, "size=20m"), 0);
    ASSERT_EQ(send(id, 1000, 2'000'000), kDone);

    // Chunks in the middle need no database, and their bytes needn't be announced twice.
    shop.database.run("ALTER TABLE admin.file RENAME TO away");
    // The request goes out without its data, and the bytes follow straight on the socket. Their
    // number stands just in the fifth field.
    ASSERT_TRUE(shop.console->send(ZTS_SEND_FILEFORK_DATA, fieldsOf(id, 2'000'000, 2'100'000)));
    shop.console->socket().write(data.mid(2'000'000, 100'000));
    AdminAnswer answer;
    ASSERT_EQ(readFramedProtobufMessage(shop.console->socket(), answer, 60'000),
              FrameResult::Complete);
    EXPECT_EQ(answer.result(), kDone);
    // The table has to be back before the last chunk, when the checksum goes into the database.
    shop.database.run("ALTER TABLE admin.away RENAME TO file");

    // While one connection is in the middle of a chunk the fork is its own.
    const auto cut = shop.server.connect(shop.key);
    ASSERT_TRUE(cut->send(ZTS_SEND_FILEFORK_DATA, fieldsOf(id, 2'100'000, size)));
    cut->socket().write(QByteArray(600'000, 'x'));
    // The chunk is 900,000 bytes long and 600,000 have been sent. Once the file has grown past
    // 2,100,000 the server is certainly in the middle of it.
    ASSERT_TRUE(waitFor(
        [&] { return QFileInfo(work + '/' + workFolderNames().value(0)).size() > 2'100'000; }));
    EXPECT_EQ(send(id, 2'100'000, size), kIllegalRequest);
    cut->socket().abort();
    ASSERT_TRUE(shop.server.process.waitForLog("socket connection from client was dropped"));
    // An upload that was broken off isn't published, so the download is still empty. Then the same
    // chunk is sent again from 2,100,000, and the x's of the lost connection must not remain in
    // the file.
    EXPECT_EQ(shop.download(id), "");
    EXPECT_EQ(send(id, 2'100'000, size), kDone);
    EXPECT_EQ(shop.download(id), data);
    EXPECT_EQ(shop.database.read("SELECT max(crc_data_fork) FROM admin.file").toUInt(),
              crcOf(data));

    // The special file comes from the store first, the fork from the work folder.
    const auto special = [&](const char* extension) {
        return shop.console->ask(ZTS_GET_FILESET_SPECIAL_FILE_PAYLOAD, {shop.app}, extension)
            .value();
    };
    EXPECT_EQ(special("mobileconfig").data, data);
    const QString stored = filesetRevisionZtdPath(serverPaths().dataFolder, id, 'D');
    writeFork(stored, "published");
    EXPECT_EQ(special("mobileconfig").data, "published");
    EXPECT_EQ(special("mobileconfig").frame.datafield1(), id);
    // The extension is taken literally. As a pattern, "%" would match any name and return the
    // file.
    EXPECT_EQ(special("%").data, "");
    EXPECT_EQ(shop.download(id), data);
    // 2^31 bytes are one more than a signed 32-bit length can express, so the file can't be sent
    // as one payload.
    ASSERT_TRUE(QFile::resize(stored, 1ll << 31));
    EXPECT_EQ(special("mobileconfig").result(), kIllegalRequest);

    const QStringList finished = workFolderNames();
    // The file is deleted in the middle of its upload. The next chunk doesn't find it, and the
    // part already received has to be gone from the work folder.
    ASSERT_EQ(send(ids["deleted"], 0, 1000), kDone);
    shop.console->ask(ZTS_DELETE_FILE, {ids["deleted"]});
    EXPECT_EQ(send(ids["deleted"], 1000, size), kItemNotFound);
    EXPECT_EQ(workFolderNames(), finished);
    writeFork(filesetRevisionZtdPath(serverPaths().dataFolder, ids["deleted"], 'D'), "published");
    EXPECT_EQ(shop.download(ids["deleted"]), "refused");

    // A colleague neither goes on with an upload nor takes it away.
    const auto colleague =
        shop.server.logOn(shop.server.openSession("bert", "ztauth.filesets.modify"));
    ASSERT_EQ(send(ids["idle"], 0, 1000), kDone);
    // From 1000 the colleague would continue the upload, from 0 begin it anew. Both are refused,
    // and the owner goes on at 1000 afterwards.
    for (const quint64 from : {0, 1000}) {
        EXPECT_EQ(resultOf(colleague->ask(ZTS_SEND_FILEFORK_DATA, fieldsOf(ids["idle"], from, 2000),
                                          data.mid(from, 2000 - from))),
                  kIllegalRequest);
    }
    EXPECT_EQ(send(ids["idle"], 1000, 2000), kDone);
    // Whoever begins anew doesn't wait for a connection that is stuck in the middle of a chunk.
    const auto stuck = shop.server.connect(shop.key);
    ASSERT_TRUE(stuck->send(ZTS_SEND_FILEFORK_DATA, fieldsOf(ids["idle"], 2000, 900'000)));
    stuck->socket().write(QByteArray(600'000, 'x'));
    ASSERT_TRUE(
        waitFor([&] { return QFileInfo(work + '/' + workFolderNames().value(1)).size() > 2000; }));
    EXPECT_EQ(send(ids["idle"], 0, 1000), kDone);
    // The server notices the end of the stuck connection after the new start. It must not tidy
    // away the new upload with it, which the next chunk, starting at 1000, would notice.
    stuck->socket().abort();
    EXPECT_EQ(send(ids["idle"], 1000, size), kDone);
    EXPECT_EQ(shop.download(ids["idle"]), data);

    // A console may send all in one chunk, also when its length doesn't fit into the announcement.
    constexpr quint64 kLarge = 1ull << 31;
    AdminRequest large;
    large.set_requesttype(ZTS_SEND_FILEFORK_DATA);
    large.set_adminkeyvalue(shop.key.toStdString());
    large.set_datafield1(id);
    large.set_datafield3(kLarge);
    large.set_datafield5(kLarge);
    // As a signed 32-bit number 2^31 turns into -2147483648. The fifth field has the true length,
    // so this negative announcement is accepted, unlike others.
    large.set_additionalbytes(qint32(kLarge));
    const qsizetype before = workFolderNames().size();
    const auto sender = shop.server.connect(shop.key);
    ASSERT_TRUE(writeProtobufMessage(large, sender->socket()));
    sender->socket().write(QByteArray(600'000, 'x'));
    // Sending two gigabytes isn't needed: a new name in the work folder shows that the server has
    // begun to take the data in.
    EXPECT_TRUE(waitFor([&] { return workFolderNames().size() > before; }));
    sender->socket().abort();

    // The level counts at the start and at the end.
    ASSERT_EQ(send(id, 0, 1000), kDone);
    shop.database.run(
        fillText("INSERT INTO admin.admin_fileset_permissions VALUES (1, %1, 2)", shop.app));
    // With a total of 2000 this chunk would complete the fork, so the permission is looked up
    // again at the end. The next line tests the start with a chunk from 0.
    EXPECT_EQ(send(id, 1000, 2000, {{3, 2000}}), kPermissionDenied);
    EXPECT_EQ(send(ids["idle"], 0, 900'000), kPermissionDenied);
    // The new upload of this file was begun but not finished, so the former content still stands.
    EXPECT_EQ(shop.download(id), data);
    shop.database.run("DELETE FROM admin.admin_fileset_permissions");

    const auto imaging = shop.server.logOn(shop.server.openSession("ida", {}, {"--imaging"}));
    EXPECT_EQ(upload(*imaging, ids["idle"], {}), kDone);
    EXPECT_EQ(shop.download(ids["idle"]), "");
    // The length field says 999, but 1000 bytes come with the request. The server refuses and ends
    // the connection, as the next line shows.
    EXPECT_EQ(send(id, 0, 1000, {{5, 999}}), kIllegalRequest);
    EXPECT_FALSE(shop.console->ask(ZTS_ADMIN_SERVER_STATUS));
    EXPECT_TRUE(revisionsAddUp(shop.database));
}

TEST(Filesets, ADuplicationHoldsNobodyUpAndCopiesWhatItHasAnnounced)
{
    if (!inOwnFolders(Network::Own))
        return;
    Workshop shop;
    const Ids ids = shop.create(shop.app, TestTree({"A/B/x", "A/B/slow"}));
    ASSERT_EQ(upload(*shop.console, ids["A/B/slow"], "slow"), kDone);
    ASSERT_EQ(upload(*shop.console, ids["A/B/x"], "first"), kDone);
    // The server can't open this until somebody writes: it stands for a long copy.
    const QByteArray pipe = workCopyPath(ids["A/B/slow"], 'D').toUtf8();
    // The work copy is replaced by a named pipe. Opening one for reading blocks until there is a
    // writer, so the copying stops there for as long as the test likes.
    ASSERT_TRUE(unlink(pipe) == 0 && mkfifo(pipe, 0666) == 0);
    // Declared outside the lambda, because one of the cases below fills it and the lambda ends it.
    std::optional<ZT::DatabaseTransaction> update;
    // Starts a duplication on a connection of its own and waits for the list of files, which
    // proves that the server has made its plan. Then it runs the given step while the copying is
    // stuck, lets it go on, and returns the errors of the replies combined.
    const auto duplicateWhile = [&](quint32 target, const std::function<void()>& meanwhile) {
        const auto console = shop.server.connect(shop.key);
        EXPECT_TRUE(console->send(ZTS_DUPLICATE_FILESET, {shop.app, target}));
        DuplicateFilesetFileInfoList list;
        EXPECT_EQ(readFramedProtobufMessage(console->socket(), list, 60'000),
                  FrameResult::Complete);
        meanwhile();
        // A writer frees the server's own open. With O_RDWR this call doesn't wait for a reader on
        // Linux, so the test can't get stuck itself.
        const int writer = open(pipe, O_RDWR);
        int error = 0;
        for (DuplicateFilesetReply reply;
             !reply.is_final() && readFramedProtobufMessage(console->socket(), reply, 60'000) ==
                                      FrameResult::Complete;) {
            error |= reply.error();
            // The first reply shows that copying goes on under the model lock. Then the update
            // ends, since the duplication couldn't finish otherwise. Where no update is held this
            // does nothing.
            update.reset();
        }
        close(writer);
        return error;
    };

    const quint32 copy = makeFileset(shop.database, "Copy");
    const QStringList workCopies = workFolderNames();
    // The file is uploaded anew after it was announced. "first" and "other" are both five bytes
    // long, so the size alone wouldn't give the change away. The duplication has to fail and leave
    // nothing.
    EXPECT_EQ(duplicateWhile(
                  copy, [&] { EXPECT_EQ(upload(*shop.console, ids["A/B/x"], "other"), kDone); }),
              -1);
    EXPECT_THAT(filesOf(shop.database, copy), IsEmpty());
    EXPECT_EQ(workFolderNames(), workCopies);

    // An update of the model needn't wait for it. Its end waits for the update's.
    const ZT::DatabaseConnectionPtr connection = ZT::DatabaseMgr::getConnection();
    // TryLock doesn't wait: it succeeds just when the stuck duplication isn't holding the model
    // lock at that moment.
    EXPECT_EQ(duplicateWhile(makeFileset(shop.database, "Waiting"),
                             [&] {
                                 update.emplace("model update", connection);
                                 EXPECT_TRUE(connection->advisoryTransactionLock(
                                     kModelLock, ZT::DatabaseConnection::TryLock));
                             }),
              0);
    // A copy in progress shows as a name with a dot in the work folder. Exactly one is expected,
    // that of the file that is stuck.
    const auto isCopying = [] { return workFolderNames().filter(".").size() == 1; };
    EXPECT_EQ(duplicateWhile(makeFileset(shop.database, "Updated"),
                             [&] {
                                 EXPECT_TRUE(waitFor(isCopying));
                                 EXPECT_EQ(updateModel(), 1);
                                 EXPECT_TRUE(isCopying()); // nothing unfinished is published
                             }),
              0);

    // The folders of the source stay for the copies.
    EXPECT_EQ(duplicateWhile(copy,
                             [&] {
                                 // While the copying is stuck, the target gets a file of its own
                                 // and the source loses its folder A. The result needs both: the
                                 // added file stays, and A/B exists in the copy though it is gone
                                 // from the source.
                                 shop.create(copy, TestTree({"C/added"}));
                                 EXPECT_EQ(resultOf(shop.console->ask(
                                               ZTS_DELETE_FOLDER, {ids["A"], shop.app, shop.app})),
                                           kDone);
                             }),
              0);
    EXPECT_THAT(filesOf(shop.database, shop.app), IsEmpty());
    EXPECT_THAT(filesOf(shop.database, copy), ElementsAre("A/B/slow", "A/B/x", "C/added"));
    EXPECT_TRUE(revisionsAddUp(shop.database));
}

TEST(Filesets, AConnectionGoesOnServingAfterARefusalAndADatabaseError)
{
    if (!inOwnFolders(Network::Own))
        return;
    Workshop shop;
    // Creates a file in the root folder, again over the same console, since this test is about
    // what a connection can do after a failure.
    const auto add = [&](const char* name) {
        return resultOf(shop.console->ask(
            ZTS_NEW_FILE, {kRootFolder, 0, 0, 0, 0, 0, shop.app, shop.app}, nameComment(name)));
    };
    shop.database.run(
        fillText("INSERT INTO admin.admin_fileset_permissions VALUES (1, %1, 2)", shop.app));
    EXPECT_EQ(add("refused"), kPermissionDenied);
    shop.database.run("DELETE FROM admin.admin_fileset_permissions");
    EXPECT_EQ(add("first"), kDone);

    // The constraint makes PostgreSQL itself reject one particular name, so the error comes in the
    // middle of a transaction and not from a check of the server.
    shop.database.run("ALTER TABLE admin.file ADD CHECK (name <> 'failed')");
    EXPECT_EQ(add("failed"), kDatabaseError);
    // PostgreSQL refuses further statements in a failed transaction until it is rolled back. This
    // request would fail too if the server left that one open.
    EXPECT_EQ(add("second"), kDone);
    EXPECT_THAT(filesOf(shop.database, shop.app), ElementsAre("first", "second"));
}

TEST(Filesets, FourConsolesWorkInTheSameFolders)
{
    if (!inOwnFolders(Network::Own))
        return;
    Workshop shop;
    // Two revisions of one fileset: consoles 0 and 2 work in the first, 1 and 3 in the second. So
    // folders are shared within a revision, and the merges run across the two in opposite
    // directions.
    const quint32 revisions[] = {shop.app, makeRevision(shop.database, shop.app)};
    const auto work = [&](int number) {
        const auto console = shop.server.connect(shop.key);
        const quint32 own = revisions[number % 2], their = revisions[1 - number % 2];
        // What another console has deleted meanwhile is missed, and nothing else goes wrong.
        const auto isFine = testing::AnyOf(kDone, kWrongParameter, kItemNotFound);
        for (int round = 0; round < 10; ++round) {
            // Console and round make the name unique, as "2-7", so that a lost or doubled file can
            // be told from another.
            const QString name = fillText("%1-%2", number, round);
            const TestTree tree({"In/A/B/" + name, "Out/A/" + name, "Keep/A/" + name});
            const auto made = console->ask(ZTS_FILESET_BATCH_CREATE_FILES_FOLDERS,
                                           {shop.app, 0, 0, own}, batchPayload(tree.records));
            ASSERT_EQ(resultOf(made), kDone);
            const Ids ids = tree.storedIds(made->data);
            // Another console may have merged this folder away and deleted it since it was made,
            // so a missing file is fine here. Nobody merges or deletes Keep, so the next upload
            // has to succeed.
            EXPECT_THAT(upload(*console, ids["In/A/B/" + name], "content"), isFine);
            EXPECT_EQ(upload(*console, ids["Keep/A/" + name], "content"), kDone);
            EXPECT_THAT(resultOf(console->ask(ZTS_MERGE_FOLDER_TO_FOLDER,
                                              {ids["In"], ids["Out"], own, their, 1})),
                        isFine);
            EXPECT_EQ(resultOf(console->ask(ZTS_DELETE_FOLDER, {ids["Out"], shop.app, own})),
                      kDone);
        }
    };
    {
        // The threads are joined at the end of this block, so the checks below see the finished
        // state.
        std::vector<std::jthread> consoles;
        for (int number = 0; number < 4; ++number)
            consoles.emplace_back(work, number);
    }
    const QStringList files =
        filesOf(shop.database, revisions[0]) + filesOf(shop.database, revisions[1]);
    // Four consoles with ten rounds each leave 40 files in Keep, whatever became of the other
    // folders.
    EXPECT_EQ(files.filter("Keep/A/").size(), 40);
    EXPECT_THAT(files.filter("?"), IsEmpty());
    // Consoles that create the same folder at the same moment must end up with one and not with
    // two alike.
    EXPECT_EQ(allFolders(shop.database).removeDuplicates(), 0);
    EXPECT_TRUE(revisionsAddUp(shop.database));
}

TEST(Filesets, TheToolsUploadAFolderAndListIt)
{
    if (!inOwnFolders(Network::Own))
        return;
    AdminServer server;
    server.openSessionWithAllKeys("anna");
    const QString certificates = server.system.certificates();
    // Runs a program and returns what it printed, without white space at the ends. A run that
    // takes over a minute or ends with another code than 0 fails the test, and its error output
    // goes to that of the test.
    const auto output = [](const QString& program, const QStringList& arguments) {
        QProcess process;
        process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        process.start(program, arguments);
        EXPECT_TRUE(process.waitForFinished(60000) && process.exitCode() == 0);
        return QString::fromUtf8(process.readAll()).trimmed();
    };
    const auto ztconsole = [&](const QStringList& arguments) {
        return output(
            buildPath("bin/ztconsole"),
            QStringList{"--ca", certificates + "/ca_for_clients.crt", certificates + "/anna"} +
                arguments);
    };
    const QTemporaryDir local;
    // One file with five bytes in a subfolder and one empty file: the listing has to show both
    // sizes, and an empty file must not be skipped.
    writeFork(local.filePath("Hello/bin/run"), "12345");
    writeFork(local.filePath("Hello/empty"), "");

    // The apostrophe has to survive the way through the tool into the database. The tool prints
    // the id of the new fileset, which the later calls need.
    const QString id = output(sourcePath("tools/make-fileset"), {"Anna's"});
    const QString copy = output(sourcePath("tools/make-fileset"), {"Copy"});
    ztconsole({"upload", local.filePath("Hello/"), id});
    EXPECT_EQ(server.system.database.read("SELECT name FROM admin.fileset WHERE partial_flag = 0"),
              "Anna's");
    // Nothing is uploaded to the copy directly, so what it lists below can only have come from the
    // other fileset by this request.
    ztconsole({"55", id, copy});
    // simplified() turns line breaks and runs of spaces into single spaces, so that one expression
    // can match both lines of the list.
    const QString list = ztconsole({"list", copy}).simplified();
    EXPECT_THAT(list.toStdString(),
                testing::MatchesRegex("[0-9]+ .* 5 /Hello/bin/run [0-9]+ .* 0 /Hello/empty"));
    // The first column of the list is the id of the file run. Saved to disk, its content has to be
    // the five bytes from the beginning, now taken from the copy.
    ztconsole({"89", list.section(' ', 0, 0), "0", "--save", local.filePath("saved")});
    EXPECT_EQ(readFileContents(local.filePath("saved")), "12345");
}
