#include "runtime/names/object_key.h"

#include <QTextStream>

namespace {

constexpr quint32 kView = 5;

struct TypeName {
    quint32 type;
    const char* name;
};
constexpr TypeName kTypes[] = {
    {1, "device"},      {2, "association"},    {4, "admin_uniqueid"},
    {kView, "virtual"}, {7, "fileset"},        {8, "file"},
    {9, "folder"},      {10, "fileset_group"}, {11, "fileset_revision"},
    {12, "deployment"}, {13, "dep_profile"},   {14, "report"},
    {15, "workflow"},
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
        if (key == ObjectKey{kView, quint32(view.id)})
            return view.name;
    }
    return "<unknown>";
}

QString permissionToString(const ObjectKey& key)
{
    if (key.type == kView)
        return QLatin1String(adminPermissionViewName(key));
    return objectKeyTypeName(key) + QLatin1Char(':') + QString::number(key.id);
}

ObjectKey permissionFromString(const QString& text)
{
    const QStringList parts = text.split(QLatin1Char(':'));
    if (parts.size() == 1) {
        for (const ViewName& view : kViews) {
            if (text == QLatin1String(view.name))
                return {kView, quint32(view.id)};
        }
        return {};
    }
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
    return key.type == kView ? stream << adminPermissionViewName(key) : stream << key.id;
}

ObjectKey jsonResourceOf(const QJsonObject& record)
{
    return permissionFromString(record.value(QLatin1String("resource")).toString());
}
