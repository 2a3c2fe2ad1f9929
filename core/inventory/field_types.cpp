#include "inventory/field_types.h"

#include "inventory/value_types.h"
#include "runtime/names/rest_keys.h"
#include "runtime/values.h"

#include <QCoreApplication>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLocale>

#include <algorithm>
#include <array>

namespace {

// In the order of ZTIFieldType.
constexpr std::array kTypeNames{
    value_types::kString,    value_types::kInt,      value_types::kFloat,    value_types::kDate,
    value_types::kDatetime,  value_types::kBool,     value_types::kIp,       value_types::kBytesize,
    value_types::kFrequency, value_types::kTimespan, value_types::kJsondict, value_types::kJsonlist,
};

QString translate(const char* context, const QString& text)
{
    return QCoreApplication::translate(context, text.toUtf8().constData());
}

QString choiceLabel(ZTIFieldType type, const QString& label)
{
    if (type != ZTIFieldType::DateTime)
        return translate("ZTIFieldChoice", label);
    const QDateTime time = QDateTime::fromString(label.trimmed(), Qt::ISODate);
    return QLocale().toString(time.toLocalTime(), QLocale::ShortFormat);
}

} // namespace

ZTIFieldType fieldTypeFromName(const QString& name)
{
    // The position behind the last name is that of the relations.
    return ZTIFieldType(std::find(kTypeNames.begin(), kTypeNames.end(), name) - kTypeNames.begin());
}

QString fieldTypeName(ZTIFieldType type)
{
    return size_t(type) < kTypeNames.size() ? QString(kTypeNames[size_t(type)]) : QString();
}

QVariant fieldValueFromText(ZTIFieldType type, const QString& text)
{
    switch (type) {
    case ZTIFieldType::Int:
    case ZTIFieldType::ByteSize:
    case ZTIFieldType::Frequency:
    case ZTIFieldType::Timespan:
        return text.toLongLong();
    case ZTIFieldType::Float:
        return text.toDouble();
    case ZTIFieldType::Date:
        return QDate::fromString(text, Qt::TextDate);
    case ZTIFieldType::DateTime:
        return QDateTime::fromString(text.trimmed(), Qt::ISODate);
    case ZTIFieldType::Bool:
        return text.toInt();
    default:
        return text;
    }
}

QList<ZTIFieldChoice> fieldChoices(ZTIFieldType type, const QVariant& delivered)
{
    if (type == ZTIFieldType::Relation)
        return {};
    if (type == ZTIFieldType::Bool)
        return {{true, translate("ZTIFieldChoice", "true")},
                {false, translate("ZTIFieldChoice", "false")}};

    QList<ZTIFieldChoice> choices;
    const QVariantList elements = delivered.toList();
    for (const QVariant& element : elements) {
        const QStringList texts = element.toStringList(); // value and label, or the value alone
        if (!texts.isEmpty())
            choices.append({fieldValueFromText(type, texts.first()),
                            choiceLabel(type, texts.value(1, texts.first()))});
    }
    return choices;
}

void convertValueForDisplay(QVariant& value, ZTIFieldType type)
{
    switch (type) {
    case ZTIFieldType::Int:
        value = value.toLongLong();
        break;
    case ZTIFieldType::Float:
        value = QString::number(value.toDouble(), 'f', 4);
        break;
    case ZTIFieldType::Date:
        value = value.toDate();
        break;
    case ZTIFieldType::DateTime:
        value = value.toDateTime().toLocalTime();
        break;
    case ZTIFieldType::ByteSize:
        value = QVariant::fromValue(ZTByteSize(value.toULongLong()));
        break;
    case ZTIFieldType::Frequency:
        value = QVariant::fromValue(ZTHertz(value.toULongLong()));
        break;
    case ZTIFieldType::Timespan:
        value = QVariant::fromValue(TimespanField(value.toULongLong()));
        break;
    case ZTIFieldType::JsonDict:
        value = QJsonDocument(value.toJsonObject()).toJson(QJsonDocument::Indented);
        break;
    case ZTIFieldType::JsonList:
        value = value.toStringList().join(QLatin1Char(','));
        break;
    default:
        break;
    }
}

ZTIFieldOperatorList ZTIFieldOperatorList::fromMap(const QString& typeName, const QVariantMap& map)
{
    ZTIFieldOperatorList list;
    list.type = fieldTypeFromName(typeName);
    list.defaultOperator = map.value(rest_keys::kDefault).toString();
    list.equalityOperator = map.value(rest_keys::kIs).toString();
    list.inequalityOperator = map.value(rest_keys::kIsnot).toString();
    list.units = map.value(rest_keys::kUnits).toStringList();
    list.incompatibleUnits = map.value(rest_keys::kIncompatibleUnits).toStringList();
    list.defaultUnit = map.value(rest_keys::kDefaultUnit).toString();

    const QVariantList entries = map.value(rest_keys::kList).toList();
    for (const QVariant& entry : entries) {
        const QStringList texts = entry.toStringList(); // key, label, type of the operand
        if (texts.isEmpty())
            continue;
        const QString label = texts.value(1, texts.first());
        list.operators.append(
            {texts.first(), translate("ZTIFieldOperator", label),
             texts.size() > 2 ? fieldTypeFromName(texts.at(2)) : ZTIFieldType::NoType});
    }
    return list;
}

ZTIFieldOperator ZTIFieldOperatorList::findOperator(const QString& key) const
{
    for (const ZTIFieldOperator& candidate : operators) {
        if (candidate.key == key)
            return candidate;
    }
    return {};
}

bool isEmptyValue(const QVariant& value)
{
    const int type = value.typeId();
    const bool isText = type == QMetaType::QString || type == QMetaType::QByteArray;
    return isText ? value.toByteArray().isEmpty() : isNullOrEmpty(value);
}
