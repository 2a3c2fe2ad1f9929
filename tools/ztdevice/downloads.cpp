/*
 * Fills in requests for files and manifests from named fields, and turns what comes back into
 * text. The header and payload that setDownloadField builds are used again by readDownload,
 * because the reply alone doesn't tell what follows it. After the reply header, describerOf
 * chooses between collecting the body for a describing function and streaming it through
 * readContent with a running CRC. Both ways go through readBody, which also writes the bytes to
 * the request's file. Failures leave as std::runtime_error by way of fail.
 */
#include "downloads.h"

#include "filesets/store/store_files.h"
#include "proto/messages.h"
#include "runtime/text.h"
#include "runtime/text/text_forms.h"
#include "transport/download_list.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QFile>
#include <QtEndian>

namespace {

[[noreturn]] void fail(const QString& why)
{
    throw std::runtime_error(why.toStdString());
}

// Empty text counts as 0, which lets callers pass parts that were left out; other text that isn't
// a number throws.
quint64 number(const QString& text)
{
    bool isNumber = true;
    const quint64 value = text.isEmpty() ? 0 : text.toULongLong(&isNumber);
    if (!isNumber)
        fail(text + " is no number");
    return value;
}

void addFile(DeviceRequest& request, const QStringList& parts)
{
    // The parts go by place: id, fork, size, version, offset. "12:D:500" asks for fork D of file
    // 12 with 500 bytes, and gives 0 for both version and offset. A missing fork becomes the zero
    // character, as an empty byte array still ends with one.
    request.payload += downloadListEntry({.fileNum = quint32(number(parts[0])),
                                          .version = quint32(number(parts.value(3))),
                                          .fork = parts.value(1).toLatin1().constData()[0],
                                          .fileOffset = number(parts.value(4)),
                                          .fileSize = number(parts.value(2))});
    // For this list the header word counts entries, so it must grow with each one appended.
    ++request.header.param1;
}

void addRevision(DeviceRequest& request, const QStringList& parts)
{
    gpb_server::FilesetPropertiesList list; // written one after the other, lists are one
    gpb_server::FilesetProperty& entry = *list.add_fs_property();
    entry.set_id(quint32(number(parts[0])));
    entry.set_version(quint32(number(parts.value(1))));
    entry.set_found(false);
    request.payload += serializeToByteArray(list);
    // Here the same header word holds the payload's length in bytes instead of a count, so it is
    // set anew from the whole payload after each entry.
    request.header.param1 = quint32(request.payload.size());
}

// Hands the bytes behind the header to `take` as they come, and to the request's file.
template <typename Take>
void readBody(const DeviceRequest& request, QIODevice& answer, int timeoutMs, quint64 offset,
              quint64 size, Take take)
{
    // Without a name the file stays closed, and isOpen below decides whether pieces are saved.
    QFile file(request.saveTo);
    // WriteOnly alone would empty the file. ReadWrite keeps what is there, so a download from
    // offset 1000 leaves the first 1000 bytes in place. This happens before the loop, so a body of
    // 0 bytes still creates the file.
    if (!request.saveTo.isEmpty() &&
        !(file.open(offset > 0 ? QIODevice::ReadWrite : QIODevice::WriteOnly) &&
          file.seek(qint64(offset))))
        fail(request.saveTo + ": " + file.errorString());
    for (quint64 left = size; left > 0;) {
        // The timeout applies to each wait for more bytes, not to the whole body.
        if (!waitForAvailable(answer, 1, timeoutMs))
            fail(fillText("the answer ends after %1 of %2 bytes", size - left, size));
        // Bounded by what is left, so that nothing behind the body is consumed.
        const QByteArray piece = answer.read(std::min(qint64(left), answer.bytesAvailable()));
        // QFile buffers its writes. Flushing after each piece reports a full disk at once, and
        // leaves in the file what had arrived if the answer ends early.
        if (file.isOpen() && (file.write(piece) != piece.size() || !file.flush()))
            fail(request.saveTo + ": " + file.errorString());
        take(piece);
        left -= quint64(piece.size());
    }
}

QString describeCompactManifest(const QByteArray& bytes)
{
    // Each number is read through this check, so a manifest that is cut short, or a record that
    // points outside it, ends with an error.
    const auto word = [&](qsizetype offset) {
        if (offset + 4 > bytes.size())
            fail("this is no manifest");
        return qFromBigEndian<quint32>(bytes.constData() + offset);
    };
    // Text stands at the end of its record, and its size is in bytes: a size of 10 is five UTF-16
    // units, taken from the 10 bytes in front of `end`.
    const auto textBefore = [&](qsizetype end, qsizetype size) {
        const QByteArray units = bytes.mid(end - size, size);
        return fromUtf16BigEndian(reinterpret_cast<const char16_t*>(units.constData()),
                                  units.size() / 2);
    };
    // Two words that aren't neighbours make one 64-bit number, the one at 36 being the upper half:
    // 1 there and 5 at 16 give 4294967301.
    QString text =
        fillText("manifest of %1 in model %2", quint64{word(36)} << 32 | word(16), word(12));
    // Word 28 tells where the first record begins. From there each record gives its own length in
    // its second word, which is the step to the next: a record at 100 with length 80 is followed
    // by one at 180.
    qsizetype at = word(28);
    for (quint32 i = 0; i < word(24); ++i, at += word(at + 4))
        text += fillText("\nfileset %1 \"%2\", revision %3, version %4", word(at + 56),
                         textBefore(at + word(at + 4), word(at + 64)), word(at + 8), word(at + 12));
    // `at` isn't set again, because the restrictions begin right where the last fileset ends.
    for (quint32 i = 0; i < word(32); ++i, at += word(at + 4))
        text += fillText("\nrestriction %1, revision %2, version %3",
                         textBefore(at + word(at + 4), word(at + 36)), word(at + 8), word(at + 12));
    return text;
}

QString describeManifestMessage(const QByteArray& frame)
{
    gpb_client::UserManifest manifest;
    // The message begins after the first four bytes; parsing them with it would fail or give wrong
    // fields.
    if (!readProtobufFromByteArray(manifest, frame.mid(4)))
        fail("this is no manifest");
    return QString::fromUtf8(protobufToJson(manifest));
}

QString describeImagingManifests(const QByteArray& bytes)
{
    QDataStream stream(bytes);
    qint32 model = 0;
    stream >> model;
    QString text = fillText("model %1", model);
    // The entries carry no count, so they are read until the data ends. An entry cut off inside
    // its manifest leaves that array empty, which describeCompactManifest refuses.
    while (!stream.atEnd()) {
        QByteArray manifest;
        QString name, serial;
        QStringList addresses;
        qint8 isLocked = 0;
        stream >> manifest >> name >> serial >> addresses >> isLocked;
        text += fillText("\n\"%1\", serial \"%2\", addresses \"%3\"%4: %5", name, serial,
                         addresses.join(' '), isLocked ? ", locked" : "",
                         describeCompactManifest(manifest));
    }
    return text;
}

QString describeProperties(const QByteArray& bytes)
{
    gpb_server::FilesetPropertiesList list;
    if (!readProtobufFromByteArray(list, bytes))
        fail("this is no list of properties");
    QStringList lines;
    for (const gpb_server::FilesetProperty& entry : list.fs_property())
        lines << fillText("revision %1, version %2: %3", entry.id(), entry.version(),
                          entry.found() ? entry.plist_data() : "not found");
    return lines.join('\n');
}

QString describeMissing(const QByteArray& bytes)
{
    QDataStream stream(bytes.mid(4)); // their number
    QStringList lines;
    // The number of entries in front isn't needed: each takes nine bytes, two words and the fork's
    // character, until the data ends.
    while (!stream.atEnd()) {
        quint32 id = 0, version = 0;
        qint8 fork = 0;
        stream >> id >> version >> fork;
        lines << fillText("missing: %1:%2, version %3", id, char(fork), version);
    }
    return lines.join('\n');
}

using Describe = QString (*)(const QByteArray&);

// Null when the content of files follows the header.
Describe describerOf(const BoosterRequest& asked, const BoosterReply& reply)
{
    // The status is tested first, since a failed request of whatever type has the list of missing
    // files as its body.
    if (reply.status != 0)
        return describeMissing;
    if (asked.type == BR_REQUEST_GET_FS_PROPERTIES_LIST)
        return describeProperties;
    if (asked.isWorkerPoolDownload())
        return nullptr;
    if (asked.subType == kREQUEST_IMAGING_MANIFEST)
        return describeImagingManifests;
    // form=message is what sets param3 to 1, so the two places must agree.
    return asked.param3 == 1 ? describeManifestMessage : describeCompactManifest;
}

quint64 restOf(quint64 size, quint64 offset)
{
    // The smaller of the two is subtracted, as the numbers are unsigned: 100 bytes from offset 30
    // leave 70, and from offset 150 they leave 0 instead of wrapping round.
    return size - std::min(size, offset);
}

QString readContent(const DeviceRequest& request, const BoosterReply& reply, QIODevice& answer,
                    int timeoutMs)
{
    const BoosterRequest& asked = request.header;
    QString text;
    quint64 offset = 0;
    quint64 size = 0;
    // For a list the total is worked out from the entries that were asked for. The contents arrive
    // one after the other and are saved as one run from the start of the file.
    if (asked.type == BR_REQUEST_DOWNLOAD_ALL_FILESET_FILES) {
        for (const ServerWorkItemNetwork& entry : readDownloadList(request.payload))
            size += restOf(entry.fileSize, entry.fileOffset);
    } else {
        text = fillText("size %1, crc %2\n", reply.size(), reply.crc);
        // The short header doesn't tell the CRC; the connection ends instead.
        if (asked.subType != kREQUEST_FILESET_CONTAINER && asked.param2 != 0 &&
            (reply.version == 1 ? !waitForAvailable(answer, 1, timeoutMs)
                                : asked.param2 == reply.crc))
            return text + "the device has it already";
        // Puts together the halves that setDownloadField stored for "offset".
        offset = quint64{asked.param4} << 32 | asked.param3;
        size = restOf(reply.size(), offset);
    }
    // Covers only the bytes received now. After a download from an offset it therefore isn't
    // comparable with the CRC of the whole file in the reply.
    quint32 crc = 0;
    readBody(request, answer, timeoutMs, offset, size,
             [&](const QByteArray& piece) { updateCrc32(crc, piece); });
    return text + fillText("received %1 bytes, crc %2", size, crc);
}

} // namespace

bool isDownload(quint32 code)
{
    const RequestKind* const kind = findRequestKind(code);
    // A code without a known kind is no download.
    return kind && (kind->flags & kSubTypeChecked);
}

bool setDownloadField(DeviceRequest& request, const QString& name, const QString& value)
{
    // Several names share a header word, whose meaning depends on the request: version and crc
    // both go to param2, and offset, list_missing and form to param3. When two of these are given,
    // the later one stays.
    BoosterRequest& header = request.header;
    if (name == "id") {
        header.param1 = quint32(number(value));
        // An id below 2^32 adds no bits here and leaves param4 as it is.
        header.param4 |= quint32(number(value) >> 32);
    } else if (name == "version" || name == "crc") {
        header.param2 = quint32(number(value));
    } else if (name == "offset" || name == "list_missing") {
        header.param3 = quint32(number(value));
        header.param4 = quint32(number(value) >> 32);
    } else if (name == "form") {
        header.param3 = value == "message";
    } else if (name == "file") {
        addFile(request, value.split(':'));
    } else if (name == "revision") {
        addRevision(request, value.split(':'));
    } else {
        return false;
    }
    return true;
}

QString readDownload(const DeviceRequest& request, QIODevice& answer, int timeoutMs)
{
    const BoosterRequest& asked = request.header;
    // Set up from the request, so that wireSize is known before the first byte is read.
    BoosterReply reply(asked);
    if (!waitForAvailable(answer, reply.wireSize(), timeoutMs) ||
        readBoosterReply(answer, reply) == 0)
        fail("no answer");
    const QString text =
        fillText("reply header %1, status %2", fourCharCodeToString(reply.type), reply.status);
    // No body follows here, so the words that otherwise describe one are free to carry the id,
    // fork and version of the missing file.
    if (reply.status != 0 && reply.sizeLow == 0) // its words may name the file
        return reply.sizeHigh == 0 ? text
                                   : fillText("%1\nmissing: %2:%3, version %4", text,
                                              reply.sizeHigh, reply.platform, reply.word24);
    // Must return before a body is read: the size is itself the answer to these requests, and
    // waiting for that many bytes would end in a timeout.
    if (asked.type == BR_REQUEST_FILE_INFO || asked.type == BR_REQUEST_FILE_INFO_2)
        return fillText("%1\nsize %2", text, reply.size());
    const Describe describe = describerOf(asked, reply);
    if (!describe)
        return text + '\n' + readContent(request, reply, answer, timeoutMs);
    // The describing functions jump about in the data or parse it as a whole, so it is collected
    // in memory first, unlike the content of files.
    QByteArray body;
    readBody(request, answer, timeoutMs, 0, reply.size(),
             [&](const QByteArray& piece) { body += piece; });
    return text + '\n' + describe(body);
}
