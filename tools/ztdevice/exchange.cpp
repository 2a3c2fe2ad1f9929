/*
 * Builds a request from the words of a command line and turns its answer into readable text. A
 * table gives for each known code the message that the request carries and the form of the answer;
 * makeRequest uses the first and readAnswer the second, so both have to look up the same code.
 * Codes outside the table carry no message and expect a plain reply header, and downloads are
 * handed on to readDownload. Wrong words and unreadable answers throw std::runtime_error through
 * fail.
 */
#include "exchange.h"

#include "downloads.h"

#include "peers/message_fields.h"
#include "proto/messages.h"
#include "runtime/text.h"
#include "runtime/text/text_forms.h"
#include "smartgroups/match_list.h"

#include <QBuffer>
#include <QFile>
#include <QRegularExpression>
#include <QtEndian>

#include <google/protobuf/descriptor.h>
#include <google/protobuf/message.h>

#include <stdexcept>

#include "zephtor/zt_gpb/KioskProtocol.pb.h"
#include "zephtor/zt_gpb/ZTBoosterMessages.pb.h"
#include "zephtor/zt_gpb/ZTClientMessages.pb.h"
#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

using google::protobuf::Message;

namespace {

struct Exchange {
    enum Answer { ReplyHeader, StatusRecord, MatchList, Frame };

    quint32 code;
    const Message* request; // null when nothing follows the header
    Answer answer;
    // A row whose answer is Frame must name its message here, as readAnswer creates the object to
    // parse into from it.
    const Message* framed = nullptr;
};

template <typename Type>
const Message* a()
{
    // The default instance exists as long as the program, so the table can hold plain pointers. It
    // serves only as a pattern: New() on it gives an empty message of the same type.
    return &Type::default_instance();
}

const std::vector<Exchange>& exchanges()
{
    using namespace gpb_client;
    static const std::vector<Exchange> table = {
        {BR_SERVER_LOGON_2, a<Login>(), Exchange::Frame, a<LoginResponse>()},
        {BR_SERVER_IMAGING_LOGON, a<Login>(), Exchange::Frame, a<LoginResponse>()},
        {BR_SERVER_SEND_TICKLE, a<Tickle>(), Exchange::Frame, a<TickleResponse>()},
        {BR_SERVER_GET_RESTRICTIONS, a<RestrictionsRequest>(), Exchange::Frame,
         a<RestrictionsResponse>()},
        {BR_SERVER_SEND_STATUS, nullptr, Exchange::StatusRecord},
        {BR_SERVER_SEND_FS_STATUS, a<FilesetStatus>(), Exchange::StatusRecord},
        {BR_SERVER_SEND_FULL_STATUS_2, a<FilesetStatusList>(), Exchange::StatusRecord},
        {BR_SERVER_SEND_IDENTITY, a<gpb_server::ClientIdentitySet>(), Exchange::MatchList},
        {BR_SERVER_BOOSTER_PREFS, nullptr, Exchange::Frame, a<gpb_booster::BoosterSharedPrefs>()},
        {BR_GET_KIOSK_CATEGORY_LIST, nullptr, Exchange::Frame,
         a<gpb_kiosk::KioskCategoryResponse>()},
        {BR_GET_KIOSK_FILESET_INFO_LIST, nullptr, Exchange::Frame, a<KioskFilesetInfoList>()},
        {BR_SERVER_SEND_SOFTWARE_UPDATE_LIST, nullptr, Exchange::Frame,
         a<AutoSoftwareUpdateFilesetResponse>()},
    };
    return table;
}

Exchange exchangeOf(quint32 code)
{
    // A code that isn't in the table is still allowed, and can be sent with header words and a
    // payload from a file.
    const auto found = std::ranges::find(exchanges(), code, &Exchange::code);
    return found == exchanges().end() ? Exchange{code, nullptr, Exchange::ReplyHeader} : *found;
}

[[noreturn]] void fail(const QString& why)
{
    throw std::runtime_error(why.toStdString());
}

quint32 codeFromText(const QString& text)
{
    const QByteArray characters = text.toLatin1();
    if (characters.size() != 4)
        fail(text + " is no request code: it has four characters");
    // The first character becomes the highest byte: "ABCD" gives 0x41424344.
    return qFromBigEndian<quint32>(characters.constData());
}

bool setHeaderWord(BoosterRequest& header, const QString& name, const QString& value)
{
    const std::map<QString, quint32 BoosterRequest::*> words = {
        {"ucgId", &BoosterRequest::ucgId},   {"param1", &BoosterRequest::param1},
        {"param2", &BoosterRequest::param2}, {"param3", &BoosterRequest::param3},
        {"param4", &BoosterRequest::param4},
    };
    // A platform of more than one character isn't taken here; it falls through, isn't found among
    // the words and gives false.
    if (name == "platform" && value.size() == 1) {
        header.platform = value[0].toLatin1();
        return true;
    }
    const auto word = words.find(name);
    // False isn't an error yet: makeRequest then offers the name to the next setter.
    if (word == words.end())
        return false;
    header.*word->second = value.toUInt();
    return true;
}

void setMessageField(Message* message, const QString& name, const QString& value)
{
    // "json" is a reserved name that fills the message from one text, so it is tested before the
    // fields are searched.
    if (message && name == "json") {
        if (!parseJsonIntoMessage(value.toUtf8(), *message))
            fail("the JSON text doesn't fit the request");
        return;
    }
    const auto* field =
        message ? message->GetDescriptor()->FindFieldByName(name.toStdString()) : nullptr;
    // This is the last setter to be tried, so a name unknown here fits nowhere. A request without
    // a message ends here too.
    if (!field)
        fail("this request has no " + name);
    setProtobufFieldFromVariant(*message, field, value);
}

QByteArray readWhole(QIODevice& device, qint64 size, int timeoutMs)
{
    // Waits for the whole size first, because a read from a socket returns just what has arrived.
    if (!waitForAvailable(device, size, timeoutMs))
        fail("the answer ends early");
    return device.read(size);
}

QString readMatches(QIODevice& answer, int timeoutMs)
{
    ServerReply record;
    QDataStream stream(readWhole(answer, sizeof record, timeoutMs));
    readServerReply(stream, record);
    // In this answer the word gives the length of the list alone, without the record in front of
    // it.
    const quint32 size = record.words[2];
    QList<SmartFilterMatch> matches;
    // The order matters: the magic and the size are checked before readWhole waits for that many
    // bytes, so a wrong record fails at once.
    if (record.words[0] != kRecordMagic || size > kMaxFrameSize ||
        !deserializeSmartFilterMatches(readWhole(answer, size, timeoutMs), matches))
        fail("this is no list of smart groups");
    QString text = fillText("%1 smart groups in %2 bytes", matches.size(), size);
    for (const SmartFilterMatch& match : matches)
        text += fillText("\nsmart group %1, filter %2, since %3", match.ucgId, match.filterId,
                         match.matchTime);
    return text;
}

QString readable(const Message& message)
{
    // Hides the value before the text is shown. The pattern depends on the JSON having one space
    // after the colon; an empty value doesn't match and stays as it is.
    static const QRegularExpression secret(R"re(("shared_secret": )"[^"]+")re");
    return QString::fromUtf8(protobufToJson(message)).replace(secret, "\\1\"(not shown)\"");
}

// Documents are text; anything else is told by its size.
QString readable(const QByteArray& payload)
{
    // Only printable ASCII and line ends count as text, so a single tab or accented letter is
    // enough to get the size instead. An empty payload counts as text and gives an empty string.
    const bool isText = std::ranges::all_of(
        payload, [](char c) { return c == '\n' || c == '\r' || (c >= ' ' && c <= '~'); });
    return isText ? QString::fromLatin1(payload) : QString("%1 bytes").arg(payload.size());
}

// The record by its words, and what an old status report is sent after it.
QString readStatusAnswer(quint32 code, QIODevice& answer, int timeoutMs)
{
    ServerReply record;
    QDataStream stream(readWhole(answer, sizeof record, timeoutMs));
    readServerReply(stream, record);
    const auto& words = record.words;
    // The length in words[2] includes the record itself, unlike in readMatches, so it can't be
    // smaller than the record. The subtraction below relies on this.
    if (words[0] != kRecordMagic || words[2] < sizeof record || words[2] > kMaxFrameSize)
        fail("this is no status record");
    QString text = fillText("status record %1, length %2, client %3, model %4, status %5",
                            fourCharCodeToString(words[1]), words[2], words[4], words[5], words[6]);
    if (code != BR_SERVER_SEND_STATUS)
        return text;
    // A length 10 above the record's own means 10 more bytes, of which 9 are shown. They must be
    // read before the settings, which stand behind them.
    if (const qint64 size = words[2] - sizeof record; size > 0)
        text += "\n" + readable(readWhole(answer, size, timeoutMs).chopped(1)); // ends with a zero
    gpb_server::DjangoServerData settings;
    // words[8] is the length of the settings; with 0 nothing more is read and the empty message is
    // shown.
    if (words[8] > 0 &&
        !readProtobufFromByteArray(settings, readWhole(answer, words[8], timeoutMs)))
        fail("the settings after the status record can't be read");
    return text + "\n" + readable(settings);
}

} // namespace

QByteArray DeviceRequest::bytes() const
{
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    QDataStream stream(&buffer);
    header.writeToStream(stream);
    // The header goes out as it stands. Any payload length in it must have been set before, as
    // makeRequest does at its end.
    return buffer.data() + payload;
}

DeviceRequest makeRequest(const QStringList& words)
{
    const QString code = words.value(0).section(':', 0, 0);
    const QString subType = words.value(0).section(':', 1);
    DeviceRequest request;
    request.header.type = codeFromText(code);
    // Only the first character behind the colon counts, and without one the subtype is 0.
    request.header.subType = subType.isEmpty() ? 0 : subType[0].toLatin1();
    request.header.platform = 'L';
    const bool asksForFiles = isDownload(request.header.type);
    // Applies only when no subtype was written, so one given by hand is kept.
    if (asksForFiles && subType.isEmpty())
        request.header.subType = kREQUEST_DATA_FORK;

    const Exchange exchange = exchangeOf(request.header.type);
    const std::unique_ptr<Message> message(exchange.request ? exchange.request->New() : nullptr);
    bool hasFile = false;
    for (const QString& word : words.mid(1)) {
        const QString name = word.section('=', 0, 0);
        // Everything behind the first equals sign belongs to the value, so "payload=@a=b" names
        // the file "a=b".
        const QString value = word.section('=', 1);
        if (name == "payload" && value.startsWith('@')) {
            QFile file(value.mid(1));
            if (!file.open(QIODevice::ReadOnly))
                fail(file.fileName() + ": " + file.errorString());
            request.payload = file.readAll();
            hasFile = true;
        } else if (!setHeaderWord(request.header, name, value) &&
                   !(asksForFiles && setDownloadField(request, name, value))) {
            setMessageField(message.get(), name, value);
        }
    }
    // A payload from a file takes the message's place entirely, so required fields are checked
    // only when the message is really sent.
    if (message && !hasFile) {
        if (!message->IsInitialized())
            fail(code + " needs " + QString::fromStdString(message->InitializationErrorString()));
        request.payload = serializeToByteArray(*message);
    }
    const RequestKind* kind = findRequestKind(request.header.type);
    // payloadLength points to the header word that holds the length for this kind of request, and
    // is null where there is none. It replaces a value given by hand, but an empty payload leaves
    // that value alone.
    if (kind && kind->payloadLength && !request.payload.isEmpty())
        request.header.*kind->payloadLength = quint32(request.payload.size());
    return request;
}

QString readAnswer(const DeviceRequest& request, QIODevice& answer, int timeoutMs)
{
    if (isDownload(request.header.type))
        return readDownload(request, answer, timeoutMs);
    const Exchange exchange = exchangeOf(request.header.type);
    switch (exchange.answer) {
    case Exchange::Frame: {
        const std::unique_ptr<Message> message(exchange.framed->New());
        if (readFramedProtobufMessage(answer, *message, timeoutMs) != FrameResult::Complete)
            fail("no answer");
        // The contents are returned as they are; as JSON they would be one long escaped string.
        if (const auto* restrictions =
                dynamic_cast<const gpb_client::RestrictionsResponse*>(message.get()))
            return QString::fromStdString(restrictions->contents());
        return readable(*message);
    }
    case Exchange::StatusRecord:
        return readStatusAnswer(request.header.type, answer, timeoutMs);
    case Exchange::MatchList:
        return readMatches(answer, timeoutMs);
    // The only form that leaves the switch; it is read below.
    case Exchange::ReplyHeader:
        break;
    }
    BoosterReply reply(request.header);
    if (readBoosterReply(answer, reply) == 0)
        fail("no answer");
    QString text = QString("reply header %1, status %2")
                       .arg(fourCharCodeToString(reply.type), QString::number(reply.status));
    if (reply.sizeLow > 0)
        text += "\n" + readable(readWhole(answer, reply.sizeLow, timeoutMs));
    return text;
}
