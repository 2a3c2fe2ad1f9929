/*
 * Looks into variants by the type they hold: whether the value counts as null, which kind it is
 * for comparing, and which number it gives. The functions keep no state and don't change the
 * variant.
 */
#include "runtime/values.h"

#include <QDateTime>

bool isNullOrEmpty(const QVariant& value)
{
    // A variant that holds a value isn't null itself, whatever that value says.
    switch (value.typeId()) {
    case QMetaType::QString:
        return value.toString().isNull();
    case QMetaType::QByteArray:
        return value.toByteArray().isNull();
    case QMetaType::QDate:
        return !value.toDate().isValid();
    case QMetaType::QTime:
        return !value.toTime().isValid();
    case QMetaType::QDateTime:
        // A narrower test than for the date and the time above: null means that neither part is
        // set, not merely that the whole is invalid.
        return value.toDateTime().isNull();
    default:
        return value.isNull();
    }
}

std::vector<quint64> variantListToUInt64Vector(const QVariantList& values)
{
    std::vector<quint64> numbers;
    numbers.reserve(size_t(values.size()));
    // Gives one number for each element, unreadable ones included, so positions in both lists
    // agree.
    for (const QVariant& value : values)
        numbers.push_back(value.toULongLong());
    return numbers;
}

VariantKind variantKind(const QVariant& value)
{
    switch (value.typeId()) {
    case QMetaType::QDateTime:
        return VariantKind::DateTime;
    case QMetaType::QDate:
        return VariantKind::Date;
    case QMetaType::QTime:
        return VariantKind::Time;
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::LongLong:
    case QMetaType::ULongLong:
    case QMetaType::Double:
    case QMetaType::Long:
    case QMetaType::Short:
    // The one-byte character types count as numbers. A QChar isn't listed and ends up as Other,
    // like an empty variant.
    case QMetaType::Char:
    case QMetaType::ULong:
    case QMetaType::UShort:
    case QMetaType::UChar:
    case QMetaType::Float:
    case QMetaType::SChar:
        return VariantKind::Number;
    case QMetaType::Bool:
        return VariantKind::Bool;
    case QMetaType::QString:
        return VariantKind::Text;
    default:
        return VariantKind::Other;
    }
}

int registerTwoDecimalDoubleType()
{
    // Repeated calls do no harm: Qt returns the same id for a type that is already registered.
    return qRegisterMetaType<TwoDecimalDouble>();
}

double toTwoDecimalDouble(const QVariant& value)
{
    return value.value<TwoDecimalDouble>().value;
}
