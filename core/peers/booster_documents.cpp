/*
 * Translates a booster's documents between MiniXML and JSON, guided by tables of fields. Reading
 * looks up each field of the table by name and kind and leaves out what isn't found; writing goes
 * through the same table and takes from the object only what it names. The functions for
 * preferences and status differ only in the table they pass on. Versions and large unsigned
 * numbers have no direct JSON form, so each has a pair of helpers, one for either direction.
 */
#include "peers/booster_documents.h"

#include "filesets/formats/mini_xml.h"

#include <QStringList>

namespace {

// Versions travel as four bytes; the lowest one isn't shown.
QString versionText(quint32 version)
{
    // The highest byte comes first: 0x01020304 gives "1.2.3".
    return QStringLiteral("%1.%2.%3")
        .arg(version >> 24)
        .arg((version >> 16) & 0xff)
        .arg((version >> 8) & 0xff);
}

// The way back from versionText, with the lowest byte zero: "1.2.3" gives 0x01020300. Parts that
// are missing or no numbers count as 0, and those beyond the third are ignored.
quint32 packedVersion(const QString& text)
{
    const QStringList parts = text.split(QLatin1Char('.'));
    quint32 version = 0;
    for (int part = 0; part < 3 && part < parts.size(); ++part)
        version |= (parts[part].toUInt() & 0xff) << (24 - 8 * part);
    return version;
}

// JSON knows signed integers and doubles; from 2^63 on a number is a double.
constexpr double kTwoTo63 = 9223372036854775808.0;

QJsonValue toJson(quint64 number)
{
    // The cast turns negative exactly when the top bit is set. Smaller numbers stay exact; from
    // 2^63 on a double keeps only 53 significant bits.
    return qint64(number) >= 0 ? QJsonValue(qint64(number)) : QJsonValue(double(number));
}

quint64 toUnsigned(const QJsonValue& value)
{
    const double number = value.toDouble();
    // The upper bound matters because converting a double of 2^64 or more to quint64 is undefined.
    // Below 2^63 toInteger is used, since a double would lose digits above 2^53.
    return number >= kTwoTo63 && number < 2 * kTwoTo63 ? quint64(number)
                                                       : quint64(value.toInteger());
}

// Gives null when the field is missing or doesn't read as its kind, which miniXmlToJson takes as a
// sign to leave it out.
QJsonValue readField(const QByteArray& document, const BoosterField& field)
{
    quint16 small = 0;
    quint32 number = 0;
    quint64 large = 0;
    QString text;
    switch (field.kind) {
    case BoosterField::UInt16:
        if (MiniXML::getUInt16(document, field.name, small) == MiniXML::Found)
            return small;
        break;
    case BoosterField::UInt32:
        // QJsonValue has no constructor for unsigned numbers; qint64 holds every quint32
        // unchanged.
        if (MiniXML::getUInt32(document, field.name, number) == MiniXML::Found)
            return qint64(number);
        break;
    case BoosterField::UInt64:
        if (MiniXML::getUInt64(document, field.name, large) == MiniXML::Found)
            return toJson(large);
        break;
    case BoosterField::Text:
        if (MiniXML::getUtf8(document, field.name, text) == MiniXML::Found)
            return text;
        break;
    case BoosterField::Utf16:
        if (MiniXML::getUtf16(document, field.name, text) == MiniXML::Found)
            return text;
        break;
    case BoosterField::Version:
        if (MiniXML::getUInt32(document, field.name, number) == MiniXML::Found)
            return versionText(number);
        break;
    }
    return {};
}

} // namespace

QJsonObject miniXmlToJson(const QByteArray& document, std::span<const BoosterField> fields)
{
    QJsonObject object;
    for (const BoosterField& field : fields) {
        const QJsonValue value = readField(document, field);
        // An empty text that was found is a string and not null, so it stays in the object.
        if (!value.isNull())
            object.insert(QLatin1String(field.name), value);
    }
    return object;
}

QJsonObject boosterPreferencesToJson(const QByteArray& document)
{
    return miniXmlToJson(document, boosterPreferenceFields);
}

QJsonObject changeableBoosterPreferencesToJson(const QByteArray& document)
{
    QJsonObject preferences = boosterPreferencesToJson(document);
    for (const BoosterField& field : boosterPreferenceFields)
        if (!field.changeable)
            preferences.remove(QLatin1String(field.name));
    return preferences;
}

QJsonObject boosterStatusToJson(const QByteArray& document)
{
    return miniXmlToJson(document, boosterStatusFields);
}

namespace MiniXML {

QByteArray writeJsonObject(const QJsonObject& object, std::span<const BoosterField> fields)
{
    QByteArray document;
    writeHeader(document);
    // The fields are written in the order of the table, whatever the order in the object.
    for (const BoosterField& field : fields) {
        const QJsonValue value = object.value(QLatin1String(field.name));
        if (value.isNull() || value.isUndefined())
            continue;
        switch (field.kind) {
        case BoosterField::UInt16:
            // Keeps the low 16 bits, so 65537 is written as 1. A value that is no number gives 0.
            writeUInt16(document, field.name, quint16(value.toInteger()));
            break;
        case BoosterField::UInt32:
            writeUInt32(document, field.name, quint32(value.toInteger()));
            break;
        case BoosterField::UInt64:
            writeUInt64(document, field.name, toUnsigned(value));
            break;
        case BoosterField::Text:
            // The counterpart of getUtf8 in readField, hence the UTF-8 bytes.
            writeAscii(document, field.name, value.toString().toUtf8());
            break;
        case BoosterField::Utf16:
            writeUtf16(document, field.name, value.toString());
            break;
        case BoosterField::Version:
            writeUInt32(document, field.name, packedVersion(value.toString()));
            break;
        }
    }
    writeEnd(document);
    return document;
}

QByteArray writeBoosterPreferences(const QJsonObject& preferences)
{
    return writeJsonObject(preferences, boosterPreferenceFields);
}

QByteArray writeBoosterStatus(const QJsonObject& status)
{
    return writeJsonObject(status, boosterStatusFields);
}

} // namespace MiniXML
