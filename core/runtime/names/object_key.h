// Names one item of the model, for locks, permissions and change packets: its type and its id,
// ordered by type, then id.
#pragma once

#include <QJsonObject>
#include <QMetaType>
#include <QString>

#include <compare>

class QTextStream;

struct ObjectKey {
    quint32 type = 0;
    quint64 id = 0;

    friend auto operator<=>(const ObjectKey&, const ObjectKey&) = default;
};
Q_DECLARE_METATYPE(ObjectKey)

// Stands for the whole model; locked while the model is being reverted. The id is -8 in 32 bits.
inline constexpr ObjectKey kModelRevertKey{5, 4294967288};

// The word for a type of objects ("device", "fileset"), or "?".
QString adminPermissionObjectTypeName(quint32 type);
QString objectKeyTypeName(const ObjectKey& key);
// The word for one of the console's views and dialogs, which are objects of type 5; else
// "<unknown>".
const char* adminPermissionViewName(const ObjectKey& key);

// "fileset:42", or the word of a view alone. Read back by permissionFromString; a text that names
// nothing gives {0, 0}.
QString permissionToString(const ObjectKey& key);
ObjectKey permissionFromString(const QString& text);

// For audit texts: like permissionToString, but with the type's word before a view as well.
QTextStream& writeObjectKey(QTextStream& stream, const ObjectKey& key);

// The object that a lock record names under "resource".
ObjectKey jsonResourceOf(const QJsonObject& record);
