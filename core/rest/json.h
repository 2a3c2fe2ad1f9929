// Between Qt's variants and the JSON that the companion's services speak.
#pragma once

#include <QByteArray>
#include <QJsonObject>
#include <QVariant>

// A request body: nothing for an invalid variant, a byte array unchanged, numbers and truth values
// as decimal text, a text as a JSON string, everything else as compact JSON with sorted keys.
// Hashes of this output are stored: for maps it must stay the same, byte for byte.
QByteArray toJsonBody(const QVariant& value);
QByteArray toJsonBytes(const QJsonObject& object);

// A JSON document, or a bare text, number or truth value; invalid when it is neither.
QVariant variantFromJson(const QByteArray& bytes);
// An empty object when the bytes are none.
QJsonObject jsonObjectFromBytes(const QByteArray& bytes);

// The same tree without NUL characters, which the services' database refuses. A map that changes
// loses its "unique_hash": it was computed over the old texts.
QVariant toRestVariant(const QVariant& value);

// The user who holds a lock, out of the "owner" of its record: a number or decimal text; else 0.
quint64 userIdOf(const QJsonObject& owner);
