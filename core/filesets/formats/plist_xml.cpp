#include "filesets/formats/plist_xml.h"

#include "filesets/formats/plist.h"
#include "runtime/log.h"
#include "runtime/text/text_forms.h"
#include "runtime/values.h"

#include <QBuffer>
#include <QStringDecoder>
#include <QXmlStreamReader>
#include <QXmlStreamWriter>

#include <algorithm>
#include <limits>

using namespace Qt::StringLiterals;

namespace {

enum class Element { None, Bool, Integer, Real, TwoDecimals, String, Data, Date, Array, Dict };

Element elementFor(const QVariant& value)
{
    switch (value.typeId()) {
    case QMetaType::Bool:
        return Element::Bool;
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::LongLong:
    case QMetaType::ULongLong:
        return Element::Integer;
    case QMetaType::Double:
    case QMetaType::Float:
        return Element::Real;
    case QMetaType::QString:
        return Element::String;
    case QMetaType::QByteArray:
        return Element::Data;
    case QMetaType::QDate:
    case QMetaType::QDateTime:
        return Element::Date;
    case QMetaType::QVariantList:
    case QMetaType::QStringList:
        return Element::Array;
    case QMetaType::QVariantMap:
        return Element::Dict;
    default:
        return value.typeId() == registerTwoDecimalDoubleType() ? Element::TwoDecimals
                                                                : Element::None;
    }
}

const char* typeNameOf(const QVariant& value)
{
    return value.isValid() ? value.typeName() : "null";
}

bool isControlCharacter(QChar c)
{
    return c.unicode() < 0x20 && c != u'\t' && c != u'\n' && c != u'\r';
}

// After half a surrogate pair Qt would write no more names or texts.
QString withWholeCharacters(QString text)
{
    for (qsizetype i = 0; i < text.size(); ++i) {
        if (text.at(i).isHighSurrogate() && i + 1 < text.size() && text.at(i + 1).isLowSurrogate())
            ++i;
        else if (text.at(i).isSurrogate())
            text[i] = QChar::ReplacementCharacter;
    }
    return text;
}

void writeText(QXmlStreamWriter& writer, const QString& element, const QString& value,
               bool keepControlCharacters)
{
    const QString text = withWholeCharacters(value);
    writer.writeStartElement(element);
    if (keepControlCharacters && writer.device() &&
        std::any_of(text.begin(), text.end(), isControlCharacter)) {
        writer.writeCharacters({}); // completes the tag
        QByteArray bytes = text.toUtf8();
        bytes.replace('&', "&amp;").replace('<', "&lt;").replace('>', "&gt;");
        writer.device()->write(bytes.replace('\r', "&#13;"));
    } else {
        // A bare carriage return would be read as a line feed.
        qsizetype from = 0;
        for (qsizetype at; (at = text.indexOf(u'\r', from)) >= 0; from = at + 1) {
            writer.writeCharacters(text.mid(from, at - from));
            writer.writeEntityReference(u"#13"_s);
        }
        writer.writeCharacters(text.mid(from));
    }
    writer.writeEndElement();
}

// Moves to the start of the next child; false at the parent's end, and after an error.
bool nextChild(QXmlStreamReader& reader)
{
    return !reader.hasError() && reader.readNextStartElement();
}

// Comments and CDATA sections cut a text into pieces.
QString readText(QXmlStreamReader& reader, const QString& element)
{
    QString text;
    for (;;) {
        switch (reader.readNext()) {
        case QXmlStreamReader::Characters:
            text += reader.text();
            break;
        case QXmlStreamReader::Comment:
        case QXmlStreamReader::ProcessingInstruction:
            break;
        case QXmlStreamReader::EndElement:
        case QXmlStreamReader::Invalid:
            return text;
        default:
            reader.raiseError(
                text.isEmpty()
                    ? fillText("Expected value of type %1 but got nothing", element)
                    : fillText("no end of element after value, type %1, value %2", element, text));
            return {};
        }
    }
}

QVariant integerFrom(const QString& text)
{
    bool fits = false;
    if (const qlonglong number = text.toLongLong(&fits); fits)
        return number;
    const qulonglong large = text.toULongLong(&fits);
    return fits ? QVariant(large) : QVariant(qlonglong(0));
}

QVariant readScalar(QXmlStreamReader& reader)
{
    const QString element = reader.name().toString();
    const QString text = readText(reader, element);
    if (element == "string"_L1)
        return text.isNull() ? u""_s : text;
    if (element == "true"_L1 || element == "false"_L1) {
        if (!text.trimmed().isEmpty())
            reader.raiseError(
                fillText("no end of element after value, type %1, value %1", element));
        return element == "true"_L1;
    }
    if (element == "integer"_L1)
        return integerFrom(text);
    if (element == "data"_L1)
        return QByteArray::fromBase64(text.toLatin1());
    if (element == "real"_L1)
        return text.toDouble();
    if (element == "date"_L1)
        return dateTimeFromString(text, Qt::ISODate);
    return {};
}

// `depth`: the number of dictionaries and arrays around the element.
QVariant readValue(QXmlStreamReader& reader, int depth)
{
    const bool isDict = reader.name() == "dict"_L1;
    if (!isDict && reader.name() != "array"_L1)
        return readScalar(reader);
    if (depth == kMaxPlistDepth) {
        reader.raiseError(fillText("more than %1 levels of nesting", kMaxPlistDepth));
        return {};
    }
    if (!isDict) {
        QVariantList list;
        while (nextChild(reader))
            list.append(readValue(reader, depth + 1));
        return list;
    }
    QVariantMap map;
    QString key;
    while (nextChild(reader)) {
        if (reader.name() == "key"_L1)
            key = reader.readElementText();
        else
            map.insert(key, readValue(reader, depth + 1));
    }
    return map;
}

// Qt compares each attribute of a tag with all others of that tag, and those that a document type
// declares with each other at every element: a few hundred kilobytes would take hours. Property
// lists have one attribute, and declare nothing.
bool hasOnlyShortTags(QStringView text)
{
    constexpr qsizetype kLongestTag = 1024;
    constexpr std::pair<QStringView, QStringView> kFreeSections[] = {
        {u"<!--", u"-->"}, {u"<![CDATA[", u"]]>"}, {u"<?", u"?>"}};
    for (qsizetype at = 0; (at = text.indexOf(u'<', at)) >= 0;) {
        const QStringView rest = text.sliced(at);
        const auto section = std::ranges::find_if(
            kFreeSections, [&](const auto& each) { return rest.startsWith(each.first); });
        if (section != std::end(kFreeSections)) {
            at = text.indexOf(section->second, at + section->first.size());
            if (at < 0)
                return true; // no whole document: the reader says so
            continue;
        }
        QChar quote;
        qsizetype size = 1;
        for (; size < rest.size() && (!quote.isNull() || rest[size] != u'>'); ++size) {
            const QChar c = rest[size];
            if (size == kLongestTag || c == u'<')
                return false;
            if (quote.isNull() && (c == u'"' || c == u'\''))
                quote = c;
            else if (c == quote)
                quote = QChar();
        }
        at += size;
    }
    return true;
}

// As the reader will decode it, which has read the declaration at its start.
bool hasOnlyShortTags(const QByteArray& bytes, const QString& declaredEncoding)
{
    QStringDecoder decoder(declaredEncoding.toLatin1().constData());
    if (!decoder.isValid())
        decoder = QStringDecoder(
            QStringConverter::encodingForData(bytes, u'<').value_or(QStringConverter::Utf8));
    const QString text = decoder(bytes);
    return hasOnlyShortTags(QStringView(text));
}

} // namespace

void writePlistDict(QXmlStreamWriter& writer, const QVariantMap& values, bool keepControlCharacters)
{
    writer.writeStartElement(u"dict"_s);
    for (auto entry = values.begin(); entry != values.end(); ++entry) {
        if (elementFor(entry.value()) == Element::None) {
            logMessage(kLogFatal, "Plist key %1 skipped, a %2 value cannot be written to a plist",
                       entry.key(), typeNameOf(entry.value()));
            continue;
        }
        writeText(writer, u"key"_s, entry.key(), false);
        writePlistValue(writer, entry.value(), keepControlCharacters);
    }
    writer.writeEndElement();
}

void writePlistValue(QXmlStreamWriter& writer, const QVariant& value, bool keepControlCharacters)
{
    switch (elementFor(value)) {
    case Element::Bool:
        // Not writeEmptyElement, which leaves its tag open until something follows.
        writer.writeStartElement(value.toString());
        return writer.writeEndElement();
    case Element::Integer:
        return writer.writeTextElement(u"integer"_s, value.toString());
    case Element::Real:
        return writer.writeTextElement(u"real"_s, value.toString());
    case Element::TwoDecimals:
        return writer.writeTextElement(u"real"_s,
                                       QString::number(toTwoDecimalDouble(value), 'f', 2));
    case Element::String:
        return writeText(writer, u"string"_s, value.toString(), keepControlCharacters);
    case Element::Data:
        return writer.writeTextElement(u"data"_s,
                                       QString::fromLatin1(value.toByteArray().toBase64()));
    case Element::Date:
        return writer.writeTextElement(u"date"_s, value.toDateTime().toUTC().toString(Qt::ISODate));
    case Element::Array:
        writer.writeStartElement(u"array"_s);
        for (const QVariant& element : value.toList())
            writePlistValue(writer, element, keepControlCharacters);
        return writer.writeEndElement();
    case Element::Dict:
        return writePlistDict(writer, value.toMap(), keepControlCharacters);
    case Element::None:
        logMessage(kLogFatal, "Plist value skipped, a %1 value cannot be written to a plist",
                   typeNameOf(value));
    }
}

void refuseDeclaredEntities(QXmlStreamReader& reader)
{
    // Qt counts what an entity adds, which may be less than nothing: no limit of 0 or more would
    // stop entities that unfold into billions of empty ones.
    reader.setEntityExpansionLimit(std::numeric_limits<int>::min());
}

QVariant readXmlPlistValue(QXmlStreamReader& reader)
{
    return readValue(reader, 0);
}

std::optional<QVariantMap> readXmlPlistDocument(const QByteArray& bytes)
{
    // From a device Qt decodes piece by piece, not the whole document at once.
    QBuffer buffer;
    buffer.setData(bytes);
    buffer.open(QIODevice::ReadOnly);
    QXmlStreamReader reader(&buffer);
    refuseDeclaredEntities(reader);
    reader.setNamespaceProcessing(false); // it looks through all that are declared at each element
    reader.readNext();                    // the declaration
    if (!hasOnlyShortTags(bytes, reader.documentEncoding().toString())) {
        logMessage(kLogDebug, "Error during parsing XML to Map, it has tags that are no list's");
        return std::nullopt;
    }
    if (!reader.readNextStartElement() || reader.name() != "plist"_L1)
        return std::nullopt;

    const QVariant top = reader.readNextStartElement() ? readXmlPlistValue(reader) : QVariantMap();
    if (reader.hasError()) {
        logMessage(kLogDebug, "Error during parsing XML to Map, %1", reader.errorString());
        return std::nullopt;
    }
    if (top.typeId() == QMetaType::QVariantMap)
        return top.toMap();
    if (top.typeId() != QMetaType::QVariantList)
        return std::nullopt;
    QVariantMap merged;
    for (const QVariant& element : top.toList()) {
        // Entry by entry: inserting a whole map takes the time of both.
        const QVariantMap entries = element.toMap();
        for (auto entry = entries.begin(); entry != entries.end(); ++entry)
            merged.insert(entry.key(), entry.value());
    }
    return merged;
}
