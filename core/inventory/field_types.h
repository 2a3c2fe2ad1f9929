// How the inventory service types a field, and the values that a field may be limited to.
#pragma once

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
