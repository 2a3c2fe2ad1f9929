// What the inventory service says about its own data model: its components (the kinds of inventory
// objects) with their fields, the types of fields, and its kinds of reports.
//
// All of it is empty until the service has answered, and replaced as a whole by each later answer.
// Any thread may look things up, and sees either the old tables or the new ones. The records are
// cheap to copy. A name that isn't known gives an empty record.
#pragma once

#include "inventory/field_types.h"

#include <QHash>
#include <QStringList>

struct ZTIFieldMeta {
    enum Multiple { NotRelated, One, Several };
    enum Direction { NoDirection, Forward, Backward };
    struct SearchMetadata {
        QString viewName;
        QString key;
        QString displayName;
    };

    QString component; // the one that declares the field
    QString column;    // the key in the inventory objects
    QString displayName;
    QString description;
    ZTIFieldType type = ZTIFieldType::NoType;
    QList<ZTIFieldChoice> choices;
    QString defaultUnit;
    QStringList units;
    QString relatedComponent;
    Multiple multiple = NotRelated;
    Direction direction = NoDirection;
    bool defaultInQuery = false;
    bool nullable = false;
    SearchMetadata searchMetadata;

    static ZTIFieldMeta fromMap(const QString& component, const QVariantMap& map);

    // Turns a stored value into what users read: the label of its choice, or the form of its type.
    void toDisplayValue(QVariant& value) const;
};

struct ZTIComponentMeta {
    QString name;
    QString baseComponent; // whose fields this one inherits
    QString displayName;
    QString description;
    QStringList hiddenFields;
    QList<ZTIFieldMeta> fields;            // its own, without the inherited ones
    QString parent;                        // the component that lists this one below it
    QList<ZTIComponentMeta> subComponents; // without sub-components of their own
    bool isPrivate = false;
    bool isClientComponent = false;
    bool isSubCategory = false;
    QStringList uniqueTogether;
    QStringList permissions;
    QString applicationLabel;

    static ZTIComponentMeta fromMap(const QString& name, const QVariantMap& map);

    ZTIComponentMeta baseComponentMeta() const;
    bool hasField(const QString& column) const;
    // These begin with the component's own fields; those of its base components follow.
    QList<ZTIFieldMeta> allFields() const;
    QList<ZTIFieldMeta> scalarFields() const; // without relations
    QList<ZTIFieldMeta> defaultQueryFields() const;
};

ZTIComponentMeta findClassMeta(const QString& componentName);

// The field with exactly this column, in the component or else in the nearest of its base
// components.
ZTIFieldMeta findPropertyMeta(const ZTIComponentMeta& component, const QString& column);
ZTIFieldMeta findPropertyMeta(const QString& componentName, const QString& column);

namespace ZTIComponentRegistry {

bool isEmpty();
QHash<QString, ZTIComponentMeta> components(bool withPrivate);
QList<ZTIComponentMeta> clientComponents();
QList<ZTIComponentMeta> subCategoryComponents();

} // namespace ZTIComponentRegistry

using ZTIFieldTypeTable = QHash<ZTIFieldType, ZTIFieldOperatorList>;
ZTIFieldTypeTable fieldTypeRegistry();
bool hasFieldTypes();

// The name and the description of a kind of report.
QString reportName(quint8 type);
QString reportDescription(quint8 type);

// Each replaces one table with an answer of the inventory service.
void rebuildComponentRegistry(const QVariantMap& components);
void rebuildFieldTypeRegistry(const QVariantMap& fieldTypes);
void rebuildReportMetadata(const QVariantList& reports);
