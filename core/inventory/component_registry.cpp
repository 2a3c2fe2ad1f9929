#include "inventory/component_registry.h"

#include "runtime/names/rest_keys.h"
#include "runtime/snapshot.h"

#include <QCoreApplication>
#include <QMutex>
#include <QSet>

namespace {

struct ZTIReportMetadata {
    QString name;
    QString description;
};

using Components = QHash<QString, ZTIComponentMeta>;

struct Metadata {
    Components components;
    ZTIFieldTypeTable fieldTypes;
    QHash<quint8, ZTIReportMetadata> reports;
};

Snapshot<Metadata>& metadata()
{
    static Snapshot<Metadata> tables;
    return tables;
}

template <typename Table>
void replaceTable(Table Metadata::*table, const Table& newTable)
{
    static QMutex writers;
    QMutexLocker lock(&writers);
    Metadata next = *metadata().get();
    next.*table = newTable;
    metadata().set(std::move(next));
}

// The component, its base component, that one's base component and so on. Ends where a base
// component isn't registered, or where the service describes a circle.
QList<ZTIComponentMeta> lineOf(const ZTIComponentMeta& component, const Components& registered)
{
    QList<ZTIComponentMeta> line{component};
    QSet<QString> names{component.name};
    for (;;) {
        const auto base = registered.constFind(line.last().baseComponent);
        if (base == registered.constEnd() || names.contains(base->name))
            return line;
        names.insert(base->name);
        line.append(*base);
    }
}

ZTIFieldMeta findField(const QList<ZTIComponentMeta>& line, const QString& column)
{
    for (const ZTIComponentMeta& component : line) {
        for (const ZTIFieldMeta& field : component.fields) {
            if (field.column == column)
                return field;
        }
    }
    return {};
}

template <typename Condition>
QList<ZTIFieldMeta> fieldsOf(const QList<ZTIComponentMeta>& line, Condition condition)
{
    QList<ZTIFieldMeta> fields;
    for (const ZTIComponentMeta& component : line)
        std::copy_if(component.fields.begin(), component.fields.end(), std::back_inserter(fields),
                     condition);
    return fields;
}

bool isAnyField(const ZTIFieldMeta&)
{
    return true;
}

// The components that are listed below this one or below one of its base components, but for those
// that it relates to through a hidden field.
QList<ZTIComponentMeta> collectSubComponents(const ZTIComponentMeta& component,
                                             const Components& registered)
{
    const QList<ZTIComponentMeta> line = lineOf(component, registered);
    QSet<QString> parents;
    for (const ZTIComponentMeta& ancestor : line)
        parents.insert(ancestor.name);
    QSet<QString> hidden;
    for (const ZTIFieldMeta& field : fieldsOf(line, isAnyField)) {
        if (field.multiple != ZTIFieldMeta::NotRelated &&
            component.hiddenFields.contains(field.column))
            hidden.insert(field.relatedComponent);
    }

    QList<ZTIComponentMeta> below;
    for (const ZTIComponentMeta& candidate : registered) {
        if (parents.contains(candidate.parent) && !hidden.contains(candidate.name))
            below.append(candidate);
    }
    return below;
}

// The texts of a component and its fields are translated in the context of its class.
QString translated(const QString& component, const QVariant& text)
{
    return QCoreApplication::translate(("ZTI" + component).toUtf8().constData(),
                                       text.toString().toUtf8().constData());
}

template <typename Condition>
QList<ZTIComponentMeta> componentsWith(Condition condition)
{
    const auto tables = metadata().get();
    QList<ZTIComponentMeta> found;
    std::copy_if(tables->components.begin(), tables->components.end(), std::back_inserter(found),
                 condition);
    return found;
}

} // namespace

ZTIFieldMeta ZTIFieldMeta::fromMap(const QString& component, const QVariantMap& map)
{
    ZTIFieldMeta field;
    field.component = component;
    field.column = map.value(rest_keys::kColumn).toString();
    field.displayName = translated(component, map.value(rest_keys::kDisplayName));
    field.description = translated(component, map.value(rest_keys::kDescription));

    const QString type = map.value(rest_keys::kType).toString();
    field.type = fieldTypeFromName(type);
    field.choices = fieldChoices(field.type, map.value(rest_keys::kChoices));
    if (field.type == ZTIFieldType::Relation) {
        field.relatedComponent = type;
        field.multiple = map.value(rest_keys::kMultiple).toBool() ? Several : One;
        field.direction = map.value(rest_keys::kDirection) == "backward" ? Backward : Forward;
    }

    const QVariantMap search = map.value(rest_keys::kSearchMetadata).toMap();
    field.searchMetadata = {search.value(rest_keys::kViewName).toString(),
                            search.value(rest_keys::kKey).toString(),
                            search.value(rest_keys::kDisplayName).toString()};
    field.defaultInQuery = map.value(rest_keys::kDefaultInQuery).toBool();
    field.units = map.value(rest_keys::kUnits).toStringList();
    field.defaultUnit = map.value(rest_keys::kDefaultUnit).toString();
    field.nullable = map.value(rest_keys::kNullable).toBool();
    return field;
}

void ZTIFieldMeta::toDisplayValue(QVariant& value) const
{
    if (isEmptyValue(value))
        return;
    convertValueForDisplay(value, type);
    if (type == ZTIFieldType::Date || type == ZTIFieldType::DateTime)
        return;
    for (const ZTIFieldChoice& choice : choices) {
        if (choice.value == value) {
            value = choice.label;
            return;
        }
    }
}

ZTIComponentMeta ZTIComponentMeta::fromMap(const QString& name, const QVariantMap& map)
{
    ZTIComponentMeta component;
    component.name = name;
    component.description = translated(name, map.value(rest_keys::kDescription));
    component.displayName = translated(name, map.value(rest_keys::kDisplayName));
    component.hiddenFields = map.value(rest_keys::kHiddenFields).toStringList();
    component.baseComponent = map.value(rest_keys::kBaseComponent).toString();
    const QVariantList fields = map.value(rest_keys::kFields).toList();
    for (const QVariant& field : fields)
        component.fields.append(ZTIFieldMeta::fromMap(name, field.toMap()));
    component.parent = map.value(rest_keys::kParent).toString();
    component.isPrivate = map.value(rest_keys::kPrivate).toBool();
    component.isClientComponent = map.value(rest_keys::kIsClientComponent).toBool();
    component.isSubCategory = map.value(rest_keys::kIsSubCategory).toBool();
    component.uniqueTogether = map.value(rest_keys::kUniqueTogether).toStringList();
    component.permissions = map.value(rest_keys::kPermissions).toStringList();
    component.applicationLabel = map.value(rest_keys::kAppLabel).toString();
    return component;
}

ZTIComponentMeta ZTIComponentMeta::baseComponentMeta() const
{
    return findClassMeta(baseComponent);
}

bool ZTIComponentMeta::hasField(const QString& column) const
{
    const auto fields = allFields();
    return std::any_of(fields.begin(), fields.end(),
                       [&](const ZTIFieldMeta& field) { return field.column == column; });
}

QList<ZTIFieldMeta> ZTIComponentMeta::allFields() const
{
    return fieldsOf(lineOf(*this, metadata().get()->components), isAnyField);
}

QList<ZTIFieldMeta> ZTIComponentMeta::scalarFields() const
{
    return fieldsOf(lineOf(*this, metadata().get()->components), [](const ZTIFieldMeta& field) {
        return field.multiple == ZTIFieldMeta::NotRelated;
    });
}

QList<ZTIFieldMeta> ZTIComponentMeta::defaultQueryFields() const
{
    return fieldsOf(lineOf(*this, metadata().get()->components),
                    [](const ZTIFieldMeta& field) { return field.defaultInQuery; });
}

ZTIComponentMeta findClassMeta(const QString& componentName)
{
    return metadata().get()->components.value(componentName);
}

ZTIFieldMeta findPropertyMeta(const ZTIComponentMeta& component, const QString& column)
{
    return findField(lineOf(component, metadata().get()->components), column);
}

ZTIFieldMeta findPropertyMeta(const QString& componentName, const QString& column)
{
    const auto tables = metadata().get();
    return findField(lineOf(tables->components.value(componentName), tables->components), column);
}

bool ZTIComponentRegistry::isEmpty()
{
    return metadata().get()->components.isEmpty();
}

QHash<QString, ZTIComponentMeta> ZTIComponentRegistry::components(bool withPrivate)
{
    Components all = metadata().get()->components;
    if (!withPrivate)
        all.removeIf([](const auto& entry) { return entry.value().isPrivate; });
    return all;
}

QList<ZTIComponentMeta> ZTIComponentRegistry::clientComponents()
{
    return componentsWith([](const ZTIComponentMeta& one) { return one.isClientComponent; });
}

QList<ZTIComponentMeta> ZTIComponentRegistry::subCategoryComponents()
{
    return componentsWith([](const ZTIComponentMeta& one) { return one.isSubCategory; });
}

ZTIFieldTypeTable fieldTypeRegistry()
{
    return metadata().get()->fieldTypes;
}

bool hasFieldTypes()
{
    return !fieldTypeRegistry().isEmpty();
}

QString reportName(quint8 type)
{
    return metadata().get()->reports.value(type).name;
}

QString reportDescription(quint8 type)
{
    return metadata().get()->reports.value(type).description;
}

void rebuildComponentRegistry(const QVariantMap& components)
{
    Components registered;
    for (auto entry = components.begin(); entry != components.end(); ++entry)
        registered.insert(entry.key(), ZTIComponentMeta::fromMap(entry.key(), entry->toMap()));
    Components complete = registered;
    for (ZTIComponentMeta& component : complete)
        component.subComponents = collectSubComponents(component, registered);
    replaceTable(&Metadata::components, complete);
}

void rebuildFieldTypeRegistry(const QVariantMap& fieldTypes)
{
    ZTIFieldTypeTable table;
    for (auto entry = fieldTypes.begin(); entry != fieldTypes.end(); ++entry) {
        // All names of components stand for one type: the first in order keeps the place.
        const auto list = ZTIFieldOperatorList::fromMap(entry.key(), entry->toMap());
        if (!table.contains(list.type))
            table.insert(list.type, list);
    }
    replaceTable(&Metadata::fieldTypes, table);
}

void rebuildReportMetadata(const QVariantList& reports)
{
    QHash<quint8, ZTIReportMetadata> table;
    for (const QVariant& element : reports) {
        const QVariantMap report = element.toMap();
        table.insert(quint8(report.value(rest_keys::kType).toInt()),
                     {report.value(rest_keys::kName).toString(),
                      report.value(rest_keys::kDescription).toString()});
    }
    replaceTable(&Metadata::reports, table);
}
