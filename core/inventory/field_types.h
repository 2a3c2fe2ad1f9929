// How the inventory service types a field: its values, the choices it may be limited to, and the
// operators that a query may use on it.
#pragma once

#include <QStringList>
#include <QVariant>

enum class ZTIFieldType : qint32 {
    String,
    Int,
    Float,
    Date,
    DateTime,
    Bool,
    Ip,
    ByteSize,
    Frequency,
    Timespan,
    JsonDict,
    JsonList,
    Relation, // the type's name is that of the related component
    NoType,
};

struct ZTIFieldChoice {
    QVariant value;
    QString label;
};

struct ZTIFieldOperator {
    QString key;
    QString label;
    ZTIFieldType valueType = ZTIFieldType::NoType; // of the operand
};

struct ZTIFieldOperatorList {
    ZTIFieldType type = ZTIFieldType::NoType;
    QList<ZTIFieldOperator> operators;
    QString defaultOperator; // these three are keys of `operators`
    QString equalityOperator;
    QString inequalityOperator;
    QStringList units;
    QStringList incompatibleUnits;
    QString defaultUnit;

    static ZTIFieldOperatorList fromMap(const QString& typeName, const QVariantMap& map);

    // An empty one when there is none with this key.
    ZTIFieldOperator findOperator(const QString& key) const;
};

// Every name that is no type's is that of a related component.
ZTIFieldType fieldTypeFromName(const QString& name);
QString fieldTypeName(ZTIFieldType type); // null for a relation

QVariant fieldValueFromText(ZTIFieldType type, const QString& text);

// The choices of a field as the service delivers them, a list of pairs of value and label. Truth
// values always have the choices true and false, relations have none.
QList<ZTIFieldChoice> fieldChoices(ZTIFieldType type, const QVariant& delivered);

// Turns a stored value into the form that users read.
void convertValueForDisplay(QVariant& value, ZTIFieldType type);

// True for null and for an empty text: a field without a value.
bool isEmptyValue(const QVariant& value);
