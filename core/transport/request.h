// The fixed-size records that open a request and its answer, and the table of request kinds.
//
// Every number is big-endian on the wire. Records travel without a frame; what follows a request
// header (its payload) and a reply header depends on the request's code.
#pragma once

#include "transport/frame.h"

#include <QDataStream>
#include <QString>

#include <array>

// Four characters as a number that puts them on the wire in reading order.
constexpr quint32 fourCharCode(const char (&text)[5])
{
    quint32 code = 0;
    for (int i = 0; i < 4; ++i)
        code = code << 8 | static_cast<unsigned char>(text[i]);
    return code;
}

constexpr quint32 kRecordMagic = fourCharCode("ZeTo");
constexpr auto kLegacyStreamVersion = QDataStream::Qt_4_0;

enum RequestCode : quint32 {
    BR_SERVER_LOGON_2 = fourCharCode("Z2BL"),
    BR_SESSION_HEARTBEAT = fourCharCode("ZBHB"),
    BR_SESSION_INIT = fourCharCode("ZBSI"),
    BR_GET_KIOSK_CATEGORY_LIST = fourCharCode("ZKCL"),
    BR_GET_KIOSK_FILESET_INFO_LIST = fourCharCode("ZSil"),
    BR_REQUEST_GET_FS_PROPERTIES_LIST = fourCharCode("ZSpt"),
    BR_SERVER_SEND_IDENTITY = fourCharCode("ZSsi"),
    BR_BOOSTER_GET_STATUS = fourCharCode("ZTBg"),
    BR_BOOSTER_GET_PREFS = fourCharCode("ZTGP"),
    BR_SERVER_IMAGING_LOGON = fourCharCode("ZTIL"),
    BR_SERVER_BOOSTER_PREFS = fourCharCode("ZTbp"),
    BR_SERVER_GET_RESTRICTIONS = fourCharCode("ZTgr"),
    BR_SERVER_SEND_STATUS = fourCharCode("ZTss"),
    BR_SERVER_SEND_TICKLE = fourCharCode("ZTtk"),
    BR_BOOSTER_WRITE_PREFS = fourCharCode("ZTwP"),
    BR_SERVER_SEND_SOFTWARE_UPDATE_LIST = fourCharCode("Zsul"),
    BR_REQUEST_DOWNLOAD_ALL_FILESET_FILES = fourCharCode("dLAF"),
    BR_REQUEST_DOWNLOAD_FILE_2 = fourCharCode("dlFI"),
    BR_REQUEST_DOWNLOAD_FILE = fourCharCode("dlFi"),
    BR_SERVER_SEND_FULL_STATUS_2 = fourCharCode("fsV2"),
    BR_REQUEST_FILE_INFO_2 = fourCharCode("gFIN"),
    BR_REQUEST_FILE_INFO = fourCharCode("gFIn"),
    BR_SERVER_SEND_FS_STATUS = fourCharCode("ssV2"),
};

// What a download or file-information request asks for.
constexpr char kREQUEST_DATA_FORK = 'D';
constexpr char kREQUEST_FILESET_CONTAINER = 'F';
constexpr char kREQUEST_IMAGING_MANIFEST = 'I';
constexpr char kREQUEST_USER_MANIFEST = 'M';
constexpr char kREQUEST_RESOURCE_FORK = 'R';
constexpr char kREQUEST_FILTER_MANIFEST = 'S';

// Enough for a report on thousands of filesets, or for the users of a large school. Parsed, it can
// take fifty times as much.
constexpr quint32 kMaxRequestPayload = 4 << 20;

// The 32 bytes that open every request.
struct BoosterRequest {
    static constexpr int kSize = 32;

    quint32 magic = kRecordMagic;
    quint32 type = 0;
    quint32 ucgId = 0; // who asks
    char platform = 0;
    char subType = 0;
    quint32 param1 = 0; // what the words mean depends on the code
    quint32 param2 = 0;
    quint32 param3 = 0;
    quint32 param4 = 0;

    // 32, or 0 when the header doesn't arrive; reading waits up to 30 s for each piece.
    int writeToStream(QDataStream& stream) const;
    int readFromStream(QDataStream& stream);

    bool isValid() const;
    // A download that a worker thread serves, instead of the request's own handler.
    bool isWorkerPoolDownload() const;
    // The bytes that follow the header and belong to the request. 0 for downloads: their worker
    // reads what follows.
    quint32 payloadSize() const;
};

int readBoosterRequest(QIODevice& device, BoosterRequest& request);
// The header that the device holds, left where it is; false while it isn't whole.
bool peekBoosterRequest(QIODevice& device, BoosterRequest& request);

// What a request code's kind decides, as bits.
constexpr unsigned kVersion2Reply = 1;      // the answer starts with a version-2 reply header
constexpr unsigned kSubTypeChecked = 2;     // the sub-type must be one of the known ones
constexpr unsigned kWorkerPoolDownload = 4; // served by a worker, for most sub-types
constexpr unsigned kAllowedOverNats = 8;

struct RequestKind {
    quint32 code;
    const char* name;
    unsigned flags;
    // The word that holds the length of the payload; null when nothing follows the header.
    quint32 BoosterRequest::*payloadLength;
};

// Null for an unknown code.
const RequestKind* findRequestKind(quint32 code);

bool isAllowedOverNats(quint32 code);
bool requiresVersion2Reply(const BoosterRequest& request);

// The name of a request code or of a sub-type character; null for any other value.
QString requestKindName(quint32 value);
// For logs: never empty.
QString requestTypeDisplayName(quint32 code);
QString requestHeaderText(const BoosterRequest& request);

// The header of an answer: 20 bytes in version 1, 44 in version 2. The version isn't sent: both
// ends know it from the request's code.
struct BoosterReply {
    static constexpr int kSizeVersion1 = 20;
    static constexpr int kSizeVersion2 = 44;
    static constexpr qint16 kFailure = -1; // a status

    quint32 magic = kRecordMagic;
    quint32 type = 0;
    quint32 flag = 0;
    quint32 sizeLow = 0; // of what follows
    qint16 status = 0;
    char platform = 0;
    // Version 2 only.
    quint32 sizeHigh = 0;
    quint32 word24 = 0;
    quint32 crc = 0;
    std::array<quint32, 3> words32{};

    int version = 1;

    explicit BoosterReply(int version = 1) : version(version) {}
    explicit BoosterReply(const BoosterRequest& request);

    quint64 size() const { return quint64{sizeHigh} << 32 | sizeLow; }
    void setSize(quint64 size)
    {
        sizeLow = quint32(size);
        sizeHigh = quint32(size >> 32);
    }

    int wireSize() const { return version > 1 ? kSizeVersion2 : kSizeVersion1; }
    int toStream(QDataStream& stream) const; // the bytes written
    int fromStream(QDataStream& stream);     // the bytes read; 0 when they don't arrive
};

void initReplyHeader(const BoosterRequest& request, BoosterReply& reply);
int replyVersionForRequest(const BoosterRequest& request);
int readBoosterReply(QIODevice& device, BoosterReply& reply);
int writeBoosterReply(const BoosterReply& reply, QIODevice& device);

// The 56-byte answer of the status and identity requests: magic, request code, size, then what the
// request's handler puts there.
struct ServerReply {
    std::array<quint32, 14> words{kRecordMagic};
};
static_assert(sizeof(ServerReply) == 56);

// Between host order and big-endian, in place.
void swapLegacyRecordByteOrder(ServerReply& record);
// Both throw std::runtime_error unless the whole record passes.
void writeServerReply(QDataStream& stream, const ServerReply& reply);
void readServerReply(QDataStream& stream, ServerReply& reply);

// Two records of older peers: words, one byte with three of padding, words.
template <size_t HeadWords>
struct LegacyRecord {
    std::array<quint32, HeadWords> head{};
    quint8 byte = 0;
    std::array<quint32, 9> tail{};

    friend bool operator==(const LegacyRecord&, const LegacyRecord&) = default;
};
using LegacyRecord52 = LegacyRecord<3>;
using LegacyRecord56 = LegacyRecord<4>;

QDataStream& operator<<(QDataStream& stream, const LegacyRecord52& record);
QDataStream& operator<<(QDataStream& stream, const LegacyRecord56& record);
// From a socket these wait up to 30 s for the record.
QDataStream& operator>>(QDataStream& stream, LegacyRecord52& record);
QDataStream& operator>>(QDataStream& stream, LegacyRecord56& record);
