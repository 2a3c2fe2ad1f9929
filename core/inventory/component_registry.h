// What the inventory service says about its own data model: its components (the kinds of inventory
// objects) and their fields. Empty until the service has been asked. Any thread may look things up;
// a name that isn't known gives an empty record. The records are cheap to copy.
#pragma once

#include "inventory/field_types.h"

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
};

struct ZTIComponentMeta {
    QString name;
    QString baseComponent; // whose fields this one inherits
    QString displayName;
    QString description;
    QStringList hiddenFields;
    QList<ZTIFieldMeta> fields; // its own, without the inherited ones
    QString parent;             // the component that lists this one below it
    QList<ZTIComponentMeta> subComponents;
    bool isPrivate = false;
    bool isClientComponent = false;
    bool isSubCategory = false;
    QStringList uniqueTogether;
    QStringList permissions;
    QString applicationLabel;
};

ZTIComponentMeta findClassMeta(const QString& componentName);

// The field with exactly this column, in the component or else in the nearest of its base
// components.
ZTIFieldMeta findPropertyMeta(const ZTIComponentMeta& component, const QString& column);
ZTIFieldMeta findPropertyMeta(const QString& componentName, const QString& column);
