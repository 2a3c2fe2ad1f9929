// The XML form of property lists, element by element. Whole documents: plist.h.
#pragma once

#include <QVariantMap>

#include <optional>

class QXmlStreamReader;
class QXmlStreamWriter;

// Control characters can only be kept by a writer over a device or a byte array.
void writePlistDict(QXmlStreamWriter& writer, const QVariantMap& values,
                    bool keepControlCharacters);
void writePlistValue(QXmlStreamWriter& writer, const QVariant& value, bool keepControlCharacters);

// Entities that a document declares can unfold beyond any memory or time; using one becomes an
// error. "&amp;" and its kin, and characters by number, stay.
void refuseDeclaredEntities(QXmlStreamReader& reader);

// From the start of an element to its end. A failure is the reader's error.
QVariant readXmlPlistValue(QXmlStreamReader& reader);

// An array at the top gives the entries of all its dictionaries.
std::optional<QVariantMap> readXmlPlistDocument(const QByteArray& bytes);
