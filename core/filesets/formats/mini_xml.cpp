#include "filesets/formats/mini_xml.h"

#include "runtime/log.h"
#include "runtime/text/text_forms.h"

#include <QtEndian>

#include <algorithm>

namespace MiniXML {

namespace {

struct TypeName {
    Type type;
    const char* name;
};
constexpr TypeName kTypeNames[] = {{UINT16, "UINT16"}, {UINT32, "UINT32"}, {UINT64, "UINT64"},
                                   {ASCII, "ASCII"},   {HEX, "HEX"},       {UTF16, "UTF16"}};

constexpr int kLongestType = 6;
constexpr int kLongestLength = 3;

void writeValue(QByteArray& document, const char* name, Type type, const QByteArray& value)
{
    document += '<';
    document += name;
    document += "><";
    document += kTypeNames[type - 1].name;
    document += "><" + QByteArray::number(value.size()) + "><" + value + ">\n";
}

// The text between the brackets at `position`, when it has from one to `longest` characters.
QByteArray tokenAt(const QByteArray& document, qsizetype position, int longest)
{
    const qsizetype close = document.indexOf('>', position);
    if (close < 0 || close - position - 1 > longest)
        return {};
    return document.mid(position + 1, close - position - 1);
}

template <typename Number>
Result getNumber(const QByteArray& document, const char* name, Type wanted, Number& value)
{
    QByteArray text;
    qint16 type = 0;
    if (findValue(document, name, text, type) != Found || type != wanted)
        return WrongType;
    value = Number(text.toULongLong());
    return Found;
}

Result checkFrame(const QByteArray& document)
{
    if (!document.startsWith("<miniXML "))
        return NoHeader;
    if (!document.contains("<begin>"))
        return NoBegin;
    if (!document.contains("<end>"))
        return NoEnd;
    return Found;
}

// Searches from `position`, and moves that on to the value.
Result findValueFrom(const QByteArray& document, qsizetype& position, const QByteArray& name,
                     QByteArray& value, qint16& type)
{
    const QByteArray tag = '<' + name + '>';
    position = document.indexOf(tag, position);
    if (position < 0)
        return NoSuchName;
    position += tag.size();

    const QByteArray typeName = tokenAt(document, position, kLongestType);
    if (typeName.isEmpty())
        return Malformed;
    const auto known = std::find_if(std::begin(kTypeNames), std::end(kTypeNames),
                                    [&](const TypeName& row) { return typeName == row.name; });
    if (known == std::end(kTypeNames))
        return UnknownType;
    type = known->type;
    position += typeName.size() + 2;

    const QByteArray lengthText = tokenAt(document, position, kLongestLength);
    if (lengthText.isEmpty())
        return Malformed;
    const qsizetype length = lengthText.toUInt();
    position += lengthText.size() + 3;
    if (position + length > document.size())
        return Malformed;
    value = document.mid(position, length);
    return Found;
}

} // namespace

void writeHeader(QByteArray& document)
{
    document = "<miniXML 1.0 typed values, one a line>\n<begin>\n";
}

void writeUInt16(QByteArray& document, const char* name, quint16 value)
{
    writeValue(document, name, UINT16, QByteArray::number(value));
}

void writeUInt32(QByteArray& document, const char* name, quint32 value)
{
    writeValue(document, name, UINT32, QByteArray::number(value));
}

void writeUInt64(QByteArray& document, const char* name, quint64 value)
{
    writeValue(document, name, UINT64, QByteArray::number(value));
}

void writeAscii(QByteArray& document, const char* name, const QByteArray& value)
{
    writeValue(document, name, ASCII, value);
}

void writeHex(QByteArray& document, const char* name, const QByteArray& bytes)
{
    writeValue(document, name, HEX, bytes.toHex());
}

void writeUtf16(QByteArray& document, const char* name, const QString& text)
{
    writeValue(document, name, UTF16, toUtf16BigEndian(text).toHex());
}

void writeEnd(QByteArray& document)
{
    document += "<end>\n";
}

QByteArray writeVariantMap(const QVariantMap& values)
{
    QByteArray document;
    writeHeader(document);
    for (auto entry = values.begin(); entry != values.end(); ++entry) {
        const QByteArray name = entry.key().toLatin1();
        const int type = entry->typeId();
        switch (type) {
        case QMetaType::QString:
            writeUtf16(document, name, entry->toString());
            break;
        case QMetaType::LongLong:
        case QMetaType::ULongLong:
            writeUInt64(document, name, entry->toULongLong());
            break;
        case QMetaType::Bool:
            writeUInt32(document, name, entry->toBool());
            break;
        case QMetaType::Int:
        case QMetaType::UInt:
            writeUInt32(document, name, quint32(entry->toLongLong()));
            break;
        default:
            logMessage(kLogFatal, "MiniXML: don't know how to serialize QVariant type %1", type);
        }
    }
    writeEnd(document);
    return document;
}

Result findValue(const QByteArray& document, const QByteArray& name, QByteArray& value,
                 qint16& type)
{
    qsizetype position = 0;
    const Result frame = checkFrame(document);
    return frame == Found ? findValueFrom(document, position, name, value, type) : frame;
}

QByteArrayList getRawSeries(const QByteArray& document, const QByteArray& prefix)
{
    QByteArrayList values;
    if (checkFrame(document) != Found)
        return values;
    qsizetype position = 0;
    QByteArray value;
    qint16 type = 0;
    while (findValueFrom(document, position, prefix + QByteArray::number(values.size() + 1), value,
                         type) == Found)
        values.append(value);
    return values;
}

Result getRawValue(const QByteArray& document, const char* name, QByteArray& value)
{
    qint16 type = 0;
    return findValue(document, name, value, type);
}

Result getUInt16(const QByteArray& document, const char* name, quint16& value)
{
    return getNumber(document, name, UINT16, value);
}

Result getUInt32(const QByteArray& document, const char* name, quint32& value)
{
    return getNumber(document, name, UINT32, value);
}

Result getUInt64(const QByteArray& document, const char* name, quint64& value)
{
    return getNumber(document, name, UINT64, value);
}

Result getHex(const QByteArray& document, const char* name, QByteArray& bytes)
{
    QByteArray text;
    qint16 type = 0;
    if (findValue(document, name, text, type) != Found || type != HEX)
        return WrongType;
    bytes = QByteArray::fromHex(text);
    return Found;
}

Result getUtf16Bytes(const QByteArray& document, const char* name, QByteArray& bytes)
{
    QByteArray text;
    qint16 type = 0;
    if (findValue(document, name, text, type) != Found || type != UTF16)
        return WrongType;
    const QByteArray units = QByteArray::fromHex(text);
    bytes.resize(units.size() / 2 * 2);
    qFromBigEndian<quint16>(units.constData(), bytes.size() / 2, bytes.data());
    return Found;
}

Result getUtf16(const QByteArray& document, const char* name, QString& text)
{
    QByteArray units;
    const Result result = getUtf16Bytes(document, name, units);
    text =
        QString::fromUtf16(reinterpret_cast<const char16_t*>(units.constData()), units.size() / 2);
    return result;
}

QString getUtf16OrDefault(const QByteArray& document, const char* name)
{
    QString text;
    return getUtf16(document, name, text) == Found ? text : QStringLiteral("(no value)");
}

Result getUtf8(const QByteArray& document, const char* name, QString& text)
{
    QByteArray value;
    const Result result = getRawValue(document, name, value);
    if (result == Found)
        text = QString::fromUtf8(value);
    return result;
}

} // namespace MiniXML
