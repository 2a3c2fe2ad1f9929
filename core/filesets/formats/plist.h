// Property lists: written as XML, read as XML or in the binary form.
//
// What goes through a document comes back in the document's types: an integer in another width, a
// QStringList as a QVariantList. Convert what you read, never test its type.
//
// The input may be hostile. Reading fails beyond kMaxPlistDepth levels of nesting, when a small
// binary list unfolds into a huge value, when XML uses entities of its own, and when it declares
// anything else or has tags of more than 1,000 characters. Nothing throws; any thread may call.
#pragma once

#include <QByteArray>
#include <QVariantMap>

#include <optional>

class QIODevice;

constexpr int kMaxPlistDepth = 256;

struct PropertyMap {
    QVariantMap values;
    // The writer leaves the control characters of texts in place, although no XML reader accepts
    // them. For files of other programs, which get back what they held.
    bool keepControlCharacters = false;
};

// Nothing for input that is damaged or no list of properties: for callers that would store the
// result over good data. No bytes at all are an empty map.
//
// Of a binary list, reals and dates are read as invalid values; its dictionaries lose these, and
// empty texts and data.
[[nodiscard]] std::optional<PropertyMap> tryParsePlist(const QByteArray& bytes);

// An empty map for what can't be read.
PropertyMap parsePlist(const QByteArray& bytes);
// Takes off a CMS signature first, without checking it.
PropertyMap parseSignedPlist(const QByteArray& bytes, bool* wasSigned = nullptr);
// The rest of an open device.
PropertyMap parsePlistDevice(QIODevice& device);
// Always with `keepControlCharacters`. `skipInvalidCharacters` reads each of them as "?".
PropertyMap readPlistFile(const QString& path, bool skipInvalidCharacters);

// The whole document. Values of a type that property lists lack are logged and left out.
// Unformatted, it ends with "</dict></plist>" or "<dict/></plist>" and a line feed.
QByteArray variantToPlistXml(const PropertyMap& map, bool autoFormatting = false);

// Replaces the file as a whole, or leaves it as it was.
[[nodiscard]] bool writePlistFile(const PropertyMap& map, const QString& path, bool autoFormatting);

// One value, without a document around it. Invalid, after a log line, when the text is none.
QString variantToXmlString(const QVariant& value);
QVariant variantFromXmlString(const QString& text);
