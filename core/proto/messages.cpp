/*
 * Turns protobuf messages into bytes or indented JSON and back, and passes the library's reports
 * on to the process's log. JSON is printed by reflection: writeMessage() goes through writeField()
 * to writeValue(), which returns to writeMessage() for nested messages, and all of them append to
 * one text. Commas and line breaks come from open(), nextItem() and close(), which have to be
 * called in that order around the items. Reading JSON is left to the library. Encoded messages are
 * held to the largest int in both directions, since the library's parser takes its size as an int.
 */
#include "proto/messages.h"

#include "runtime/log.h"

#include <google/protobuf/descriptor.h>
#include <google/protobuf/message.h>
#include <google/protobuf/stubs/logging.h>
#include <google/protobuf/util/json_util.h>

#include <charconv>
#include <cmath>
#include <limits>

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using google::protobuf::MessageLite;
using google::protobuf::Reflection;

namespace {

// The library's own printer puts every 64-bit integer in quotes, which the readers of our JSON
// don't expect; everything else here follows its layout.
class JsonPrinter {
public:
    // Moves the text out at the end, so a printer serves for one message.
    QByteArray print(const Message& message)
    {
        writeMessage(message);
        m_text += '\n';
        return std::move(m_text);
    }

private:
    void writeMessage(const Message& message)
    {
        std::vector<const FieldDescriptor*> fields;
        // Lists only fields that are set, and repeated ones that aren't empty, in the order of
        // their numbers.
        message.GetReflection()->ListFields(message, &fields);
        open('{');
        for (const FieldDescriptor* field : fields) {
            nextItem();
            writeString(field->is_extension() ? '[' + field->full_name() + ']' : field->name());
            m_text += ": ";
            writeField(message, field);
        }
        close('}');
    }

    // Reflection shows a map as a repeated field of entry messages, each with a key and a value;
    // here they become the members of one object.
    void writeField(const Message& message, const FieldDescriptor* field)
    {
        if (!field->is_repeated())
            return writeValue(message, field, kSingular);
        const int size = message.GetReflection()->FieldSize(message, field);
        open(field->is_map() ? '{' : '[');
        for (int i = 0; i < size; ++i) {
            nextItem();
            if (field->is_map())
                writeMapEntry(message.GetReflection()->GetRepeatedMessage(message, field, i));
            else
                writeValue(message, field, i);
        }
        close(field->is_map() ? '}' : ']');
    }

    void writeMapEntry(const Message& entry)
    {
        const auto* type = entry.GetDescriptor();
        // JSON wants text as a key. A printer of its own shows whether the key already has quotes:
        // 5 becomes "5", while a text or a 64-bit number that writeLong() has quoted stays as it
        // is.
        JsonPrinter key;
        key.writeValue(entry, type->map_key(), kSingular);
        m_text += key.m_text.startsWith('"') ? key.m_text : '"' + key.m_text + '"';
        m_text += ": ";
        writeValue(entry, type->map_value(), kSingular);
    }

    // `index` is a position in a repeated field, or kSingular. Reflection has separate getters for
    // the two cases and fails when the wrong one is called.
    void writeValue(const Message& message, const FieldDescriptor* field, int index)
    {
        const Reflection& get = *message.GetReflection();
        const auto read = [&](auto singular, auto repeated) {
            return index == kSingular ? (get.*singular)(message, field)
                                      : (get.*repeated)(message, field, index);
        };
        switch (field->cpp_type()) {
        case FieldDescriptor::CPPTYPE_INT32:
            return writeNumber(read(&Reflection::GetInt32, &Reflection::GetRepeatedInt32));
        case FieldDescriptor::CPPTYPE_UINT32:
            return writeNumber(read(&Reflection::GetUInt32, &Reflection::GetRepeatedUInt32));
        case FieldDescriptor::CPPTYPE_INT64:
            return writeLong(read(&Reflection::GetInt64, &Reflection::GetRepeatedInt64));
        case FieldDescriptor::CPPTYPE_UINT64:
            return writeLong(read(&Reflection::GetUInt64, &Reflection::GetRepeatedUInt64));
        case FieldDescriptor::CPPTYPE_DOUBLE:
            return writeReal(read(&Reflection::GetDouble, &Reflection::GetRepeatedDouble));
        case FieldDescriptor::CPPTYPE_FLOAT:
            return writeReal(read(&Reflection::GetFloat, &Reflection::GetRepeatedFloat));
        case FieldDescriptor::CPPTYPE_BOOL:
            m_text += read(&Reflection::GetBool, &Reflection::GetRepeatedBool) ? "true" : "false";
            return;
        case FieldDescriptor::CPPTYPE_ENUM: {
            // Read as a number, since a value that the schema doesn't name has no descriptor; such
            // a one is printed as the number.
            const int number = read(&Reflection::GetEnumValue, &Reflection::GetRepeatedEnumValue);
            const auto* value = field->enum_type()->FindValueByNumber(number);
            return value ? writeString(value->name()) : writeNumber(number);
        }
        case FieldDescriptor::CPPTYPE_STRING: {
            const std::string text = read(&Reflection::GetString, &Reflection::GetRepeatedString);
            if (field->type() != FieldDescriptor::TYPE_BYTES)
                return writeString(text);
            // The array only borrows the bytes of `text`, which outlives it; toBase64() makes the
            // copy.
            m_text += '"' + QByteArray::fromRawData(text.data(), text.size()).toBase64() + '"';
            return;
        }
        case FieldDescriptor::CPPTYPE_MESSAGE:
            // Can't go through read(), which returns by value: Message is abstract.
            return writeMessage(index == kSingular ? get.GetMessage(message, field)
                                                   : get.GetRepeatedMessage(message, field, index));
        }
    }

    template <typename Number>
    void writeNumber(Number value)
    {
        // Enough for each type used here: a 64-bit integer takes up to 20 characters, and the
        // shortest exact form of a double up to 24.
        char digits[32];
        const auto end = std::to_chars(std::begin(digits), std::end(digits), value).ptr;
        m_text.append(digits, end - digits);
    }

    template <typename Long>
    void writeLong(Long value)
    {
        // The largest values round up to a double that no Long holds: those can't be cast back.
        const double rounded = static_cast<double>(value);
        // 9007199254740992 is 2^53 and stays a number; one more rounds back to it, differs and
        // gets quotes. `digits` is 63 for signed and 64 for unsigned types, so the largest signed
        // value, rounded to 2^63, fails the first test and the cast is never reached.
        const bool exact = rounded < std::ldexp(1.0, std::numeric_limits<Long>::digits) &&
                           static_cast<Long>(rounded) == value;
        if (!exact)
            m_text += '"';
        writeNumber(value);
        if (!exact)
            m_text += '"';
    }

    // A float isn't widened first: 0.1f is printed as 0.1, not with the digits that a double would
    // show. JSON has no numbers for infinity and NaN, so these become strings.
    template <typename Real>
    void writeReal(Real value)
    {
        if (std::isfinite(value))
            writeNumber(value);
        else
            m_text += std::isnan(value) ? "\"NaN\"" : value > 0 ? "\"Infinity\"" : "\"-Infinity\"";
    }

    void writeString(const std::string& value)
    {
        // Names from old devices aren't always UTF-8, and one of them must not spoil the document.
        QByteArray text = QByteArray::fromRawData(value.data(), value.size());
        // The way through QString puts U+FFFD in place of what can't be decoded. Valid text is
        // spared the copy.
        if (!text.isValidUtf8())
            text = QString::fromUtf8(text).toUtf8();
        m_text += '"';
        for (const char c : std::as_const(text)) {
            if (c == '"' || c == '\\') {
                m_text += '\\';
                m_text += c;
            } else if (static_cast<unsigned char>(c) < 0x20) {
                constexpr char kDigits[] = "0123456789abcdef";
                m_text += "\\u00";
                m_text += kDigits[c >> 4];
                m_text += kDigits[c & 15];
            } else {
                m_text += c;
            }
        }
        m_text += '"';
    }

    void open(char bracket)
    {
        m_text += bracket;
        ++m_depth;
        m_isFirst = true;
    }

    void nextItem()
    {
        if (!m_isFirst)
            m_text += ',';
        m_isFirst = false;
        newLine();
    }

    void close(char bracket)
    {
        --m_depth;
        // An empty bracket stays on one line, as {} or [].
        if (!m_isFirst)
            newLine();
        // The bracket just closed was itself an item of the one around it, so the next item there
        // needs a comma.
        m_isFirst = false;
        m_text += bracket;
    }

    void newLine()
    {
        m_text += '\n';
        m_text.append(m_depth, ' ');
    }

    static constexpr int kSingular = -1;

    QByteArray m_text;
    int m_depth = 0;
    bool m_isFirst = true; // nothing stands yet in the innermost bracket
};

void writeReport(google::protobuf::LogLevel level, const char*, int, const std::string& text)
{
    // The library's errors and its fatal reports both come out as kLogFatal.
    const int ours = level == google::protobuf::LOGLEVEL_INFO      ? kLogInfo
                     : level == google::protobuf::LOGLEVEL_WARNING ? kLogWarn
                                                                   : kLogFatal;
    logMessage(ours, "protobuf: %1", text);
}

} // namespace

QByteArray serializeToByteArray(const MessageLite& message)
{
    // Must come before the writing below: it also stores the sizes of all submessages, which
    // SerializeWithCachedSizesToArray() relies on without computing them again.
    const size_t size = message.ByteSizeLong();
    if (size == 0)
        return {};
    // The caller gets the same empty array as for a message with nothing set; the log tells the
    // two apart.
    if (size > std::numeric_limits<int>::max()) {
        logMessage(kLogFatal, "A message of type %1 is too large to be written: %2 bytes",
                   message.GetTypeName(), size);
        return {};
    }
    QByteArray bytes(static_cast<qsizetype>(size), Qt::Uninitialized);
    message.SerializeWithCachedSizesToArray(reinterpret_cast<uint8_t*>(bytes.data()));
    return bytes;
}

bool readProtobufFromByteArray(MessageLite& message, const QByteArray& bytes)
{
    return readProtobufFromRawData(message, bytes.constData(), bytes.size());
}

bool readProtobufFromRawData(MessageLite& message, const void* data, qsizetype size)
{
    if (size > std::numeric_limits<int>::max()) {
        // Cleared so that no former content is taken for what was read, just as a parse would do.
        message.Clear();
        return false;
    }
    // The complete form logs an error for each missing field: a peer could fill the log with them.
    return message.ParsePartialFromArray(data, static_cast<int>(size)) && message.IsInitialized();
}

QByteArray protobufToJson(const Message& message)
{
    return JsonPrinter().print(message);
}

bool parseJsonIntoMessage(const QByteArray& json, Message& message)
{
    google::protobuf::util::JsonParseOptions options;
    // Otherwise a single unknown name would make the whole text fail.
    options.ignore_unknown_fields = true;
    return google::protobuf::util::JsonStringToMessage({json.data(), size_t(json.size())}, &message,
                                                       options)
        .ok();
}

QString protobufFieldName(const Message& message, int number)
{
    // Finds the type's own fields; the number of an extension gives a null string.
    const FieldDescriptor* field = message.GetDescriptor()->FindFieldByNumber(number);
    return field ? QString::fromStdString(field->name()) : QString();
}

void logProtobufReports()
{
    google::protobuf::SetLogHandler(writeReport);
}
