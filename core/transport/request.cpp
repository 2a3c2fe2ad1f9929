/*
 * Moves the fixed-size records of requests and replies between host order and big-endian bytes,
 * and derives a request's handling from its code. Most records pass as arrays of words through
 * writeWords and readWords, which swap the bytes and do the transfer; writeServerReply swaps a
 * copy and loops over short writes instead. Validity, the choice between worker and handler,
 * payload length and reply version all come from findRequestKind and its sorted table. The reply
 * version in turn fixes how many bytes a reply header has.
 */
#include "transport/request.h"

#include "runtime/log.h"
#include "runtime/names/platforms.h"

#include <QAbstractSocket>
#include <QtEndian>

#include <algorithm>
#include <span>
#include <stdexcept>

namespace {

// BR_REQUEST_DOWNLOAD_FILE spells out its flags below because it alone among the worker downloads
// is answered with version 1.
constexpr unsigned kDownload = kVersion2Reply | kSubTypeChecked | kWorkerPoolDownload;

// Ordered by code.
// clang-format off
constexpr RequestKind kRequestKinds[] = {
    {BR_SERVER_LOGON_2, "BR_SERVER_LOGON_2", kAllowedOverNats, &BoosterRequest::param3},
    {BR_SESSION_HEARTBEAT, "BR_SESSION_HEARTBEAT", 0, nullptr},
    {BR_SESSION_INIT, "BR_SESSION_INIT", 0, nullptr},
    {BR_GET_KIOSK_CATEGORY_LIST, "BR_GET_KIOSK_CATEGORY_LIST", kAllowedOverNats, nullptr},
    {BR_GET_KIOSK_FILESET_INFO_LIST, "BR_GET_KIOSK_FILESET_INFO_LIST", kAllowedOverNats, nullptr},
    {BR_REQUEST_GET_FS_PROPERTIES_LIST, "BR_REQUEST_GET_FS_PROPERTIES_LIST", kDownload, nullptr},
    {BR_SERVER_SEND_IDENTITY, "BR_SERVER_SEND_IDENTITY", kAllowedOverNats, &BoosterRequest::param3},
    {BR_BOOSTER_GET_STATUS, "BR_BOOSTER_GET_STATUS", 0, nullptr},
    {BR_BOOSTER_GET_PREFS, "BR_BOOSTER_GET_PREFS", 0, nullptr},
    {BR_SERVER_IMAGING_LOGON, "BR_SERVER_IMAGING_LOGON", kAllowedOverNats, &BoosterRequest::param3},
    {BR_SERVER_BOOSTER_PREFS, "BR_SERVER_BOOSTER_PREFS", 0, nullptr},
    {BR_SERVER_GET_RESTRICTIONS, "BR_SERVER_GET_RESTRICTIONS", kAllowedOverNats, &BoosterRequest::param3},
    {BR_SERVER_SEND_STATUS, "BR_SERVER_SEND_STATUS", 0, nullptr},
    {BR_SERVER_SEND_TICKLE, "BR_SERVER_SEND_TICKLE", kAllowedOverNats, &BoosterRequest::param3},
    {BR_BOOSTER_WRITE_PREFS, "BR_BOOSTER_WRITE_PREFS", 0, nullptr},
    {BR_SERVER_SEND_SOFTWARE_UPDATE_LIST, "BR_SERVER_SEND_SOFTWARE_UPDATE_LIST", kAllowedOverNats, &BoosterRequest::param3},
    {BR_REQUEST_DOWNLOAD_ALL_FILESET_FILES, "BR_REQUEST_DOWNLOAD_ALL_FILESET_FILES", kDownload, nullptr},
    {BR_REQUEST_DOWNLOAD_FILE_2, "BR_REQUEST_DOWNLOAD_FILE_2", kDownload | kAllowedOverNats, nullptr},
    {BR_REQUEST_DOWNLOAD_FILE, "BR_REQUEST_DOWNLOAD_FILE", kSubTypeChecked | kWorkerPoolDownload, nullptr},
    {BR_SERVER_SEND_FULL_STATUS_2, "BR_SERVER_SEND_FULL_STATUS_2", kAllowedOverNats, &BoosterRequest::param1},
    {BR_REQUEST_FILE_INFO_2, "BR_REQUEST_FILE_INFO_2", kVersion2Reply | kSubTypeChecked, nullptr},
    {BR_REQUEST_FILE_INFO, "BR_REQUEST_FILE_INFO", kSubTypeChecked, nullptr},
    {BR_SERVER_SEND_FS_STATUS, "BR_SERVER_SEND_FS_STATUS", kAllowedOverNats, &BoosterRequest::param1},
};
// clang-format on
static_assert(std::ranges::is_sorted(kRequestKinds, {}, &RequestKind::code));

struct SubKind {
    char character;
    const char* name;
};
constexpr SubKind kSubKinds[] = {
    {kREQUEST_DATA_FORK, "kREQUEST_DATA_FORK"},
    {kREQUEST_FILESET_CONTAINER, "kREQUEST_FILESET_CONTAINER"},
    {kREQUEST_IMAGING_MANIFEST, "kREQUEST_IMAGING_MANIFEST"},
    {kREQUEST_USER_MANIFEST, "kREQUEST_USER_MANIFEST"},
    {kREQUEST_RESOURCE_FORK, "kREQUEST_RESOURCE_FORK"},
    {kREQUEST_FILTER_MANIFEST, "kREQUEST_FILTER_MANIFEST"},
};

// strchr also finds the terminating zero, so without the first test a sub-type of 0 would count as
// listed.
bool isOneOf(char character, const char* characters)
{
    return character && std::strchr(characters, character);
}

// The quint8 casts keep a negative char from spreading its sign into the neighbouring bits. 'A'
// and 'D' (0x41, 0x44) give 0x41440000; the low 16 bits stay zero.
constexpr quint32 packBytes(char first, char second)
{
    return quint32{static_cast<quint8>(first)} << 24 | quint32{static_cast<quint8>(second)} << 16;
}

// The bytes that the device took; -1 on an error.
int writeWords(QDataStream& stream, std::span<const quint32> words)
{
    // The largest record here has 14 words. One of more than 16 needs a larger buffer, here and in
    // readWords.
    std::array<quint32, 16> buffer;
    qToBigEndian<quint32>(words.data(), words.size(), buffer.data());
    return stream.writeRawData(reinterpret_cast<const char*>(buffer.data()),
                               static_cast<int>(words.size_bytes()));
}

// False, with `words` as they were, when the bytes don't arrive.
bool readWords(QDataStream& stream, std::span<quint32> words, int timeoutMs)
{
    std::array<quint32, 16> buffer;
    const auto size = static_cast<int>(words.size_bytes());
    // The read starts only once the whole record is there, so a timeout doesn't cut a slow peer's
    // record in two.
    if (timeoutMs != kDontWait && !waitForAvailable(*stream.device(), size, timeoutMs))
        return false;
    // A short read uses up the bytes it got: the stream can't be read again from the record's
    // start.
    if (stream.readRawData(reinterpret_cast<char*>(buffer.data()), size) != size)
        return false;
    qFromBigEndian<quint32>(buffer.data(), words.size(), words.data());
    return true;
}

// The single byte goes to the top of its word, which big-endian order sends first. With three head
// words and a byte of 5, word 3 is 0x05000000 and travels as 05 00 00 00; the record has 3 + 1 + 9
// = 13 words, 52 bytes. The caller gets only the stream back, so a short write has to show in its
// status.
template <size_t HeadWords>
QDataStream& writeRecord(QDataStream& stream, const LegacyRecord<HeadWords>& record)
{
    std::array<quint32, HeadWords + 10> words;
    auto next = std::ranges::copy(record.head, words.begin()).out;
    *next++ = quint32{record.byte} << 24;
    std::ranges::copy(record.tail, next);
    if (writeWords(stream, words) != static_cast<int>(sizeof words))
        stream.setStatus(QDataStream::WriteFailed);
    return stream;
}

template <size_t HeadWords>
QDataStream& readRecord(QDataStream& stream, LegacyRecord<HeadWords>& record)
{
    std::array<quint32, HeadWords + 10> words;
    // A socket's record may still be on its way. Other devices are taken to hold all they will
    // ever have, so a short one fails at once.
    const bool isSocket = qobject_cast<QAbstractSocket*>(stream.device());
    if (!readWords(stream, words, isSocket ? kIoTimeoutMs : kDontWait)) {
        stream.setStatus(QDataStream::ReadPastEnd);
        return stream;
    }
    // With three head words, words 0 to 2 are the head, the top of word 3 is the byte and words 4
    // to 12 are the tail. The padding is dropped, whatever it holds.
    std::copy_n(words.begin(), HeadWords, record.head.begin());
    record.byte = words[HeadWords] >> 24;
    std::copy_n(words.begin() + HeadWords + 1, record.tail.size(), record.tail.begin());
    return stream;
}

} // namespace

// lower_bound gives the first kind whose code isn't smaller. For an absent code that is the next
// larger one or the end of the table, so both are ruled out. The pointer leads into the constant
// table and stays valid.
const RequestKind* findRequestKind(quint32 code)
{
    const auto kind = std::ranges::lower_bound(kRequestKinds, code, {}, &RequestKind::code);
    return kind != std::end(kRequestKinds) && kind->code == code ? kind : nullptr;
}

int BoosterRequest::writeToStream(QDataStream& stream) const
{
    const quint32 words[] = {magic,  type,   ucgId,  packBytes(platform, subType),
                             param1, param2, param3, param4};
    return writeWords(stream, words) == kSize ? kSize : 0;
}

// Magic and sub-type are taken as they come; isValid judges them. From a fourth word of 0x41440000
// the top byte gives platform 'A', and the cast to char cuts 0x4144 down to 0x44, sub-type 'D'.
int BoosterRequest::readFromStream(QDataStream& stream)
{
    std::array<quint32, 8> words;
    if (!readWords(stream, words, kIoTimeoutMs))
        return 0;
    magic = words[0];
    type = words[1];
    ucgId = words[2];
    platform = static_cast<char>(words[3] >> 24);
    subType = static_cast<char>(words[3] >> 16);
    param1 = words[4];
    param2 = words[5];
    param3 = words[6];
    param4 = words[7];
    return kSize;
}

// An unknown code passes when the magic is right, so a caller that needs a known kind must also
// ask findRequestKind. A sub-type of 0 makes BR_REQUEST_FILE_INFO invalid, but not
// BR_SESSION_HEARTBEAT, whose kind lacks kSubTypeChecked.
bool BoosterRequest::isValid() const
{
    const RequestKind* kind = findRequestKind(type);
    return magic == kRecordMagic &&
           (!kind || !(kind->flags & kSubTypeChecked) || isOneOf(subType, "DRFIMPS"));
}

// The sub-types 'I', 'M' and 'S' stay with the request's own handler; 'D' goes to a worker. So
// does one that isValid refuses, which is why isValid belongs before this call.
bool BoosterRequest::isWorkerPoolDownload() const
{
    const RequestKind* kind = findRequestKind(type);
    return kind && (kind->flags & kWorkerPoolDownload) && !isOneOf(subType, "IMS");
}

// The table's member pointer picks the word: param3 for BR_SERVER_LOGON_2, param1 for
// BR_SERVER_SEND_FS_STATUS. The number comes back as the sender wrote it; kMaxRequestPayload isn't
// applied here.
quint32 BoosterRequest::payloadSize() const
{
    const RequestKind* kind = findRequestKind(type);
    return kind && kind->payloadLength ? this->*kind->payloadLength : 0;
}

int readBoosterRequest(QIODevice& device, BoosterRequest& request)
{
    QDataStream stream(&device);
    stream.setVersion(kLegacyStreamVersion);
    return request.readFromStream(stream);
}

// The stream runs over a copy of at most 32 bytes, so reading from it doesn't move the device.
bool peekBoosterRequest(QIODevice& device, BoosterRequest& request)
{
    QDataStream stream(device.peek(BoosterRequest::kSize));
    return request.readFromStream(stream) == BoosterRequest::kSize;
}

bool isAllowedOverNats(quint32 code)
{
    const RequestKind* kind = findRequestKind(code);
    return kind && (kind->flags & kAllowedOverNats);
}

bool requiresVersion2Reply(const BoosterRequest& request)
{
    const RequestKind* kind = findRequestKind(request.type);
    return kind && (kind->flags & kVersion2Reply);
}

// A sub-type can't be mistaken for a code: 'D' is 68 and fits in one byte, while the codes fill
// four.
QString requestKindName(quint32 value)
{
    if (const RequestKind* kind = findRequestKind(value))
        return QString::fromLatin1(kind->name);
    for (const SubKind& kind : kSubKinds) {
        if (value == static_cast<quint8>(kind.character))
            return QString::fromLatin1(kind.name);
    }
    return {};
}

// An unknown code leaves a line in the log at each call, even if the caller drops the text.
QString requestTypeDisplayName(quint32 code)
{
    const QString name = requestKindName(code);
    if (!name.isNull())
        return name;
    const QString text = fillText("request type %1 not defined. If DB access needed by a new "
                                  "request, then put in needsDB()",
                                  code);
    logMessage(kLogInfo, text);
    return text;
}

QString requestHeaderText(const BoosterRequest& request)
{
    return fillText("[type=%1 - code=%2 - version/userID=%3]", requestTypeDisplayName(request.type),
                    request.type, request.ucgId);
}

BoosterReply::BoosterReply(const BoosterRequest& request)
{
    initReplyHeader(request, *this);
}

// All 11 words are laid out, but version 1 sends only the first 20 / 4 = 5. It thus carries
// sizeLow without sizeHigh, enough for sizes below 4 GiB. Status -1 with platform 'A' packs to
// 0xFFFF4100. The result can be -1 or less than wireSize(), so success means comparing the two.
int BoosterReply::toStream(QDataStream& stream) const
{
    if (isLogLevelEnabled(kLogTrace))
        logMessage(kLogTrace, "BoosterReply::toStream(). %1", requestTypeDisplayName(type));
    const quint32 statusAndPlatform =
        quint32{static_cast<quint16>(status)} << 16 | quint32{static_cast<quint8>(platform)} << 8;
    const quint32 words[] = {magic,  type, flag,       sizeLow,    statusAndPlatform, sizeHigh,
                             word24, crc,  words32[0], words32[1], words32[2]};
    return writeWords(stream, std::span(words).first(wireSize() / sizeof(quint32)));
}

// The caller sets `version` first, as it decides whether 20 or 44 bytes are read; a wrong one
// leaves 24 bytes behind or takes 24 too many. In version 1 the version-2 fields, sizeHigh
// included, keep their former values.
int BoosterReply::fromStream(QDataStream& stream)
{
    std::array<quint32, 11> words{};
    if (!readWords(stream, std::span(words).first(wireSize() / sizeof(quint32)), kIoTimeoutMs))
        return 0;
    magic = words[0];
    type = words[1];
    flag = words[2];
    sizeLow = words[3];
    status = static_cast<qint16>(words[4] >> 16);
    platform = static_cast<char>(words[4] >> 8);
    if (version > 1) {
        sizeHigh = words[5];
        word24 = words[6];
        crc = words[7];
        std::copy_n(&words[8], words32.size(), words32.begin());
    }
    if (isLogLevelEnabled(kLogTrace))
        logMessage(kLogTrace, "BoosterReply::fromStream(). %1", requestTypeDisplayName(type));
    return wireSize();
}

// Size and status stay as they were, for the caller to fill in. The platform is this machine's,
// not the requester's.
void initReplyHeader(const BoosterRequest& request, BoosterReply& reply)
{
    reply.version = replyVersionForRequest(request);
    reply.magic = request.magic;
    reply.type = request.type;
    reply.flag = 1;
    reply.platform = static_cast<char>(thisPlatformCode());
}

int replyVersionForRequest(const BoosterRequest& request)
{
    return requiresVersion2Reply(request) ? 2 : 1;
}

int readBoosterReply(QIODevice& device, BoosterReply& reply)
{
    QDataStream stream(&device);
    stream.setVersion(kLegacyStreamVersion);
    return reply.fromStream(stream);
}

int writeBoosterReply(const BoosterReply& reply, QIODevice& device)
{
    QDataStream stream(&device);
    stream.setVersion(kLegacyStreamVersion);
    return reply.toStream(stream);
}

// Swapping twice restores the record, so one function serves both directions.
void swapLegacyRecordByteOrder(ServerReply& record)
{
    qToBigEndian<quint32>(record.words.data(), record.words.size(), record.words.data());
}

// The copy keeps the caller's reply in host order. If the device takes only 40 of the 56 bytes,
// the loop goes on at byte 40 with 16 left. Zero bytes count as a failure, or the loop might never
// end.
void writeServerReply(QDataStream& stream, const ServerReply& reply)
{
    ServerReply record = reply;
    swapLegacyRecordByteOrder(record);
    const char* next = reinterpret_cast<const char*>(record.words.data());
    for (int left = sizeof record; left > 0;) {
        const int written = stream.writeRawData(next, left);
        if (written <= 0)
            throw std::runtime_error("Unable to serialise serverReply to stream");
        next += written;
        left -= written;
    }
}

// Doesn't wait: all 56 bytes must be there before the call.
void readServerReply(QDataStream& stream, ServerReply& reply)
{
    if (!readWords(stream, reply.words, kDontWait))
        throw std::runtime_error("Unable to read serverReply.");
}

QDataStream& operator<<(QDataStream& stream, const LegacyRecord52& record)
{
    return writeRecord(stream, record);
}

QDataStream& operator<<(QDataStream& stream, const LegacyRecord56& record)
{
    return writeRecord(stream, record);
}

QDataStream& operator>>(QDataStream& stream, LegacyRecord52& record)
{
    return readRecord(stream, record);
}

QDataStream& operator>>(QDataStream& stream, LegacyRecord56& record)
{
    return readRecord(stream, record);
}
