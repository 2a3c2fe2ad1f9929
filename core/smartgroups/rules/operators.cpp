/*
 * Holds the tables of logical and comparison operators and the comparison of variants behind them.
 * Each comparison gets the client's value on the left and the rule's on the right. The four
 * ordering operators all rest on `variantLessThan`, which tries the meanings of two values in a
 * fixed order: same type, time, number, kind and finally text. The membership operators rest on
 * `variantIn`.
 */
#include "smartgroups/rules/operators.h"

#include "filesets/formats/variant_maps.h"
#include "runtime/values.h"
#include "smartgroups/rules/table.h"

#include <QDateTime>
#include <QLocale>

#include <algorithm>
#include <optional>

namespace {

// The ISO form is tried first, so that 2024-03-05 means the same day in any locale; the locale's
// short and long forms follow. A result that isn't valid says that the value is no date.
QDate readVariantAsDate(const QVariant& value, const QLocale& locale)
{
    switch (variantKind(value)) {
    case VariantKind::Date:
        return value.toDate();
    case VariantKind::DateTime:
        return value.toDateTime().date();
    case VariantKind::Text: {
        const QString text = value.toString().trimmed();
        QDate date = QDate::fromString(text, Qt::ISODate);
        for (const auto format : {QLocale::ShortFormat, QLocale::LongFormat}) {
            if (!date.isValid())
                date = locale.toDate(text, format);
        }
        return date;
    }
    default:
        return {};
    }
}

// What has no time of its own counts from the start of its day. An invalid date stays invalid on
// that way, so callers need a single check.
QDateTime readVariantAsDateTime(const QVariant& value, const QLocale& locale)
{
    if (variantKind(value) == VariantKind::DateTime)
        return value.toDateTime();
    if (variantKind(value) == VariantKind::Text) {
        const QString text = value.toString().trimmed();
        QDateTime time = QDateTime::fromString(text, Qt::ISODate);
        for (const auto format : {QLocale::ShortFormat, QLocale::LongFormat}) {
            if (!time.isValid())
                time = locale.toDateTime(text, format);
        }
        if (time.isValid())
            return time;
    }
    return readVariantAsDate(value, locale).startOfDay();
}

// Texts are read with a point whatever the locale: " 12.5 " gives 12.5, while "12,5" gives
// nothing.
std::optional<double> readVariantAsNumber(const QVariant& value)
{
    bool isNumber = false;
    double number = 0;
    if (variantKind(value) == VariantKind::Number)
        number = value.toDouble(&isNumber);
    else if (variantKind(value) == VariantKind::Text)
        number = value.toString().trimmed().toDouble(&isNumber);
    return isNumber ? std::optional(number) : std::nullopt;
}

// Both must have the same type, since the data of the right one is read with the type of the left.
// Values that have no order are not less either way.
bool isLessOfOneType(const QVariant& left, const QVariant& right, Qt::CaseSensitivity sensitivity)
{
    switch (left.typeId()) {
    case QMetaType::QString:
        return left.toString().compare(right.toString(), sensitivity) < 0;
    case QMetaType::Double:
    case QMetaType::Float:
        return left.toDouble() < right.toDouble();
    default:
        return left.metaType().compare(left.constData(), right.constData()) ==
               QPartialOrdering::Less;
    }
}

// Nothing when one of the two can't be read as a date.
std::optional<bool> isEarlier(const QVariant& left, const QVariant& right)
{
    const QLocale locale;
    const QDateTime leftTime = readVariantAsDateTime(left, locale);
    const QDateTime rightTime = readVariantAsDateTime(right, locale);
    // A plain date against a time of the same day is the earlier one, unless that time is midnight
    // itself.
    if (leftTime.isValid() && rightTime.isValid())
        return leftTime < rightTime;
    const QDate leftDate = readVariantAsDate(left, locale);
    const QDate rightDate = readVariantAsDate(right, locale);
    if (leftDate.isValid() && rightDate.isValid())
        return leftDate < rightDate;
    return std::nullopt;
}

// Case is ignored between two texts. The locale matters just for values of different types that
// can be compared neither as times nor as numbers.
bool isLess(const QVariant& left, const QVariant& right)
{
    return variantLessThan(left, right, Qt::CaseInsensitive, true);
}

// For Qt a null text begins and ends with no empty one.
QString textOf(const QVariant& value)
{
    const QString text = value.toString();
    return text.isNull() ? QStringLiteral("") : text;
}

bool contains(const QVariant& lhs, const QVariant& rhs)
{
    // A list is searched for an equal element, anything else for a part of its text.
    return isList(lhs) ? lhs.toList().contains(rhs) : textOf(lhs).contains(textOf(rhs));
}

constexpr LogicalOperator kLogicalOperators[] = {
    {LogicalOperator::Any, "any", QT_TRANSLATE_NOOP("QObject", "Any"), "OR"},
    {LogicalOperator::All, "all", QT_TRANSLATE_NOOP("QObject", "All"), "AND"},
};

using enum ExpressionOperator::Type;
using Value = const QVariant&;

// `variantIn` takes the container first, hence the swapped arguments. "Less than or equal" is
// written as "not greater", so two values without an order between them satisfy both <= and >=,
// though `Is` may deny that they are equal.
constexpr ExpressionOperator kExpressionOperators[] = {
    {In, "in", QT_TRANSLATE_NOOP("QObject", "in"),
     [](Value lhs, Value rhs) { return variantIn(rhs, lhs); }},
    {Is, "is", QT_TRANSLATE_NOOP("QObject", "equals"),
     [](Value lhs, Value rhs) { return lhs == rhs; }},
    {Contains, "contains", QT_TRANSLATE_NOOP("QObject", "contains"), contains},
    {Begins, "begins", QT_TRANSLATE_NOOP("QObject", "begins with"),
     [](Value lhs, Value rhs) { return textOf(lhs).startsWith(textOf(rhs)); }},
    {Ends, "ends", QT_TRANSLATE_NOOP("QObject", "ends with"),
     [](Value lhs, Value rhs) { return textOf(lhs).endsWith(textOf(rhs)); }},
    {Less, "<", QT_TRANSLATE_NOOP("QObject", "less than"), isLess},
    {Greater, ">", QT_TRANSLATE_NOOP("QObject", "greater than"),
     [](Value lhs, Value rhs) { return isLess(rhs, lhs); }},
    {LessOrEqual, "<=", QT_TRANSLATE_NOOP("QObject", "less than or equal"),
     [](Value lhs, Value rhs) { return !isLess(rhs, lhs); }},
    {GreaterOrEqual, ">=", QT_TRANSLATE_NOOP("QObject", "greater than or equal"),
     [](Value lhs, Value rhs) { return !isLess(lhs, rhs); }},
    {NotIn, "in_not", QT_TRANSLATE_NOOP("QObject", "not in"),
     [](Value lhs, Value rhs) { return !variantIn(rhs, lhs); }},
};

} // namespace

const LogicalOperator* LogicalOperator::forType(int type)
{
    return rowOfType(kLogicalOperators, type);
}

const LogicalOperator* LogicalOperator::forKey(const QString& key)
{
    return rowOfKey(kLogicalOperators, key);
}

QString LogicalOperator::displayName() const
{
    return QObject::tr(label);
}

const ExpressionOperator* ExpressionOperator::forType(int type)
{
    return rowOfType(kExpressionOperators, type);
}

const ExpressionOperator* ExpressionOperator::forKey(const QString& key)
{
    return rowOfKey(kExpressionOperators, key);
}

QString ExpressionOperator::displayName() const
{
    return QObject::tr(label);
}

// What isn't a list contains nothing, so NotIn holds for it. A list as the value needs one common
// element: [2, 3] is in [1, 2], an empty list is in none.
bool variantIn(const QVariant& container, const QVariant& value)
{
    if (!isList(container))
        return false;
    const QVariantList elements = container.toList();
    if (!isList(value))
        return elements.contains(value);
    return std::ranges::any_of(value.toList(),
                               [&](const QVariant& one) { return elements.contains(one); });
}

// The order of the steps decides the result, because a text may be readable as a date and as a
// number too.
bool variantLessThan(const QVariant& left, const QVariant& right, Qt::CaseSensitivity sensitivity,
                     bool isLocaleAware)
{
    // Invalid values sort behind valid ones, and two invalid ones are not less than each other.
    if (!left.isValid())
        return false;
    if (!right.isValid())
        return true;
    // Two texts end here and are never read as numbers: "10" is less than "9".
    if (left.typeId() == right.typeId())
        return isLessOfOneType(left, right, sensitivity);

    const VariantKind leftKind = variantKind(left);
    const VariantKind rightKind = variantKind(right);
    // Relies on `VariantKind` placing the kinds of time up to Date. One such side is enough for
    // the other to be tried as a date; if that fails, the steps below decide.
    if (leftKind <= VariantKind::Date || rightKind <= VariantKind::Date) {
        if (const std::optional<bool> earlier = isEarlier(left, right))
            return *earlier;
    }
    const std::optional<double> leftNumber = readVariantAsNumber(left);
    const std::optional<double> rightNumber = readVariantAsNumber(right);
    // The number 9 is less than the text "10" here. Numbers of different types, such as 3 and 3.5,
    // meet here as well.
    if (leftNumber && rightNumber)
        return *leftNumber < *rightNumber;
    // Without a common meaning the order of the kinds decides, so changing that enumeration
    // changes which rules match.
    if (leftKind != rightKind)
        return leftKind < rightKind;
    // A comparison by locale follows the rules of the locale for case, so `sensitivity` has no
    // effect on it.
    return (isLocaleAware ? left.toString().localeAwareCompare(right.toString())
                          : left.toString().compare(right.toString(), sensitivity)) < 0;
}
