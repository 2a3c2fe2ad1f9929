#include "filesets/formats/plist.h"

#include "filesets/formats/plist_binary.h"
#include "filesets/formats/plist_xml.h"
#include "runtime/host/files.h"
#include "runtime/log.h"
#include "transport/crypto/cms.h"

#include <QSaveFile>
#include <QXmlStreamWriter>

namespace {

constexpr QLatin1StringView kDocumentType(
    R"(<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">)");

bool startsAsBinaryPlist(QIODevice& device)
{
    return isBinaryPlist(device.peek(kBinaryPlistMagic.size()));
}

} // namespace

std::optional<PropertyMap> tryParsePlist(const QByteArray& bytes)
{
    if (bytes.isEmpty())
        return PropertyMap();
    auto values = isBinaryPlist(bytes) ? readBinaryPlist(bytes) : readXmlPlistDocument(bytes);
    if (!values)
        return std::nullopt;
    return PropertyMap{std::move(*values)};
}

PropertyMap parsePlist(const QByteArray& bytes)
{
    return tryParsePlist(bytes).value_or(PropertyMap());
}

PropertyMap parseSignedPlist(const QByteArray& bytes, bool* wasSigned)
{
    return parsePlist(ZT::removeCMSIfSigned(bytes, wasSigned));
}

PropertyMap parsePlistDevice(QIODevice& device)
{
    return parsePlist(device.readAll());
}

PropertyMap readPlistFile(const QString& path, bool skipInvalidCharacters)
{
    PropertyMap map;
    if (QFile file(path); file.open(QIODevice::ReadOnly)) {
        // In a binary list those bytes are no characters, but its structure.
        if (!skipInvalidCharacters || startsAsBinaryPlist(file))
            map = parsePlistDevice(file);
        else if (SkipInvalidCharFile masked(path); masked.open(QIODevice::ReadOnly))
            map = parsePlistDevice(masked);
    }
    map.keepControlCharacters = true;
    return map;
}

QByteArray variantToPlistXml(const PropertyMap& map, bool autoFormatting)
{
    QByteArray document;
    QXmlStreamWriter writer(&document);
    writer.setAutoFormatting(autoFormatting);
    writer.writeStartDocument();
    writer.writeDTD(kDocumentType);
    writer.writeStartElement(QStringLiteral("plist"));
    writer.writeAttribute(QStringLiteral("version"), QStringLiteral("1.0"));
    writePlistDict(writer, map.values, map.keepControlCharacters);
    writer.writeEndElement();
    writer.writeEndDocument();
    return document;
}

bool writePlistFile(const PropertyMap& map, const QString& path, bool autoFormatting)
{
    const QByteArray document = variantToPlistXml(map, autoFormatting);
    QSaveFile file(path);
    // Flushed first: commit() is not to be relied on to notice that the last bytes were refused.
    if (file.open(QIODevice::WriteOnly) && file.write(document) == document.size() &&
        file.flush() && file.commit())
        return true;
    logMessage(kLogFatal, "The property list %1 can't be written: %2", path, file.errorString());
    return false;
}

QString variantToXmlString(const QVariant& value)
{
    QString text;
    QXmlStreamWriter writer(&text);
    writePlistValue(writer, value, false);
    return text;
}

QVariant variantFromXmlString(const QString& text)
{
    QXmlStreamReader reader(text);
    refuseDeclaredEntities(reader);
    QVariant value;
    if (reader.readNextStartElement())
        value = readXmlPlistValue(reader);
    if (!reader.hasError())
        return value;
    logMessage(kLogFatal, "Error during deserializing XML to QVariant, %1", reader.errorString());
    return {};
}
