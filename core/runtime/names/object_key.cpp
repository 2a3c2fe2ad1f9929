/*
 * Turns keys into words and back with two tables, kTypes for kinds of objects and kViews for views
 * and dialogs. A key of type View is written as its view word, another key as type word, colon and
 * id. Reading splits at the colon: a single part is looked up in kViews, more parts give type and
 * id. Both directions use the same rows, so a word changed here no longer reads texts written
 * before.
 */
#include "runtime/names/object_key.h"

#include <QTextStream>

namespace {

struct TypeName {
    quint32 type;
    const char* name;
};
constexpr TypeName kTypes[] = {
    {KeyType::Device, "device"},
    {KeyType::Association, "association"},
    {KeyType::AdminUniqueId, "admin_uniqueid"},
    {KeyType::View, "virtual"},
    {KeyType::Fileset, "fileset"},
    {KeyType::File, "file"},
    {KeyType::Folder, "folder"},
    {KeyType::FilesetGroup, "fileset_group"},
    {KeyType::FilesetRevision, "fileset_revision"},
    {KeyType::Deployment, "deployment"},
    {KeyType::DepProfile, "dep_profile"},
    {KeyType::Report, "report"},
    {KeyType::Workflow, "workflow"},
};

struct ViewName {
    qint32 id; // its 32 bits, unsigned, are the id of the object
    const char* name;
};
constexpr ViewName kViews[] = {
    {-1, "devices_view"},
    {-3, "filesets_view"},
    {-4, "vpp_codes_dialog"},
    {-5, "preferences_dialog"},
    {-7, "custom_fields"},
    {-8, "model_revert"},
    {-9, "fde_config_dialog"},
    {-10, "fde_recovery_dialog"},
    {-11, "manage_administrators_dialog"},
    {-12, "scheduled_reports_dialog"},
};

} // namespace

QString adminPermissionObjectTypeName(quint32 type)
{
    for (const TypeName& known : kTypes) {
        if (known.type == type)
            return QLatin1String(known.name);
    }
    return QStringLiteral("?");
}

QString objectKeyTypeName(const ObjectKey& key)
{
    return adminPermissionObjectTypeName(key.type);
}

const char* adminPermissionViewName(const ObjectKey& key)
{
    for (const ViewName& view : kViews) {
        // The cast to 32 bits must come before the widening to the 64-bit id: -8 becomes
        // 4294967288, the id of kModelRevertKey. Widened directly, it would be sign-extended to
        // 18446744073709551608 and miss that key.
        if (key == ObjectKey{KeyType::View, quint32(view.id)})
            return view.name;
    }
    return "<unknown>";
}

QString permissionToString(const ObjectKey& key)
{
    if (key.type == KeyType::View)
        return QLatin1String(adminPermissionViewName(key));
    return objectKeyTypeName(key) + QLatin1Char(':') + QString::number(key.id);
}

ObjectKey permissionFromString(const QString& text)
{
    const QStringList parts = text.split(QLatin1Char(':'));
    if (parts.size() == 1) {
        for (const ViewName& view : kViews) {
            if (text == QLatin1String(view.name))
                return {KeyType::View, quint32(view.id)};
        }
        // An empty text ends here too, since splitting it gives one empty part.
        return {};
    }
    // "fileset:42" becomes {7, 42}. An id that isn't a number reads as 0.
    ObjectKey key{0, parts.at(1).toULongLong()};
    for (const TypeName& known : kTypes) {
        if (parts.first() == QLatin1String(known.name))
            key.type = known.type;
    }
    return key;
}

QTextStream& writeObjectKey(QTextStream& stream, const ObjectKey& key)
{
    stream << objectKeyTypeName(key) << ':';
    return key.type == KeyType::View ? stream << adminPermissionViewName(key) : stream << key.id;
}

ObjectKey jsonResourceOf(const QJsonObject& record)
{
    // A missing "resource", or one that isn't a string, reads as empty text and so gives {0, 0}.
    return permissionFromString(record.value(QLatin1String("resource")).toString());
}
