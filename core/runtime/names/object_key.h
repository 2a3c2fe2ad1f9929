// Names one item of the model, for locks, permissions and change packets: its type and its id,
// ordered by type, then id.
#pragma once

#include <QJsonObject>
#include <QMetaType>
#include <QString>

#include <compare>

class QTextStream;

// The `type` of a key. Not the types of items (object_types.h), though some numbers are the same.
namespace KeyType {
enum Value : quint32 {
    Device = 1, // any item of the clients' tree, groups and clones too
    Association = 2,
    AdminUniqueId = 4,
    View = 5, // one of the console's views and dialogs
    Fileset = 7,
    File = 8,
    Folder = 9,
    FilesetGroup = 10,
    FilesetRevision = 11,
    Deployment = 12,
    DepProfile = 13,
    Report = 14,
    Workflow = 15,
};
} // namespace KeyType

struct ObjectKey {
    quint32 type = 0;
    quint64 id = 0;

    friend auto operator<=>(const ObjectKey&, const ObjectKey&) = default;
};
Q_DECLARE_METATYPE(ObjectKey)

// Stands for the whole model; locked while the model is being reverted. The id is -8 in 32 bits.
inline constexpr ObjectKey kModelRevertKey{KeyType::View, 4294967288};

// The word for a type of objects ("device", "fileset"), or "?".
QString adminPermissionObjectTypeName(quint32 type);
QString objectKeyTypeName(const ObjectKey& key);
// The word for one of the console's views and dialogs; else "<unknown>".
const char* adminPermissionViewName(const ObjectKey& key);

// "fileset:42", or the word of a view alone. Read back by permissionFromString; a text that names
// nothing gives {0, 0}.
QString permissionToString(const ObjectKey& key);
ObjectKey permissionFromString(const QString& text);

// For audit texts: like permissionToString, but with the type's word before a view as well.
QTextStream& writeObjectKey(QTextStream& stream, const ObjectKey& key);

// The object that a lock record names under "resource".
ObjectKey jsonResourceOf(const QJsonObject& record);
