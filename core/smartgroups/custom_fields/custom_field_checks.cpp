// Which definitions and which values of a custom field are acceptable.
#include "smartgroups/custom_fields/custom_field.h"

#include "runtime/values.h"

#include <climits>
#include <cmath>
#include <set>

namespace {

using Status = CustomFieldValueStatus;

// The macro only marks the texts for translation; statusText() translates them when called. Its
// context has to stay "QObject" to match the QObject::tr() used there.
constexpr std::pair<Status, const char*> kStatusTexts[] = {
    {Status::Success, QT_TRANSLATE_NOOP("QObject", "Success")},
    {Status::Failure, QT_TRANSLATE_NOOP("QObject", "Failure")},
    {Status::ConversionError, QT_TRANSLATE_NOOP("QObject", "Conversion Error")},
    {Status::ValueNotAcceptable, QT_TRANSLATE_NOOP("QObject", "Value Not Acceptable")},
    {Status::AttributeNotInLdapSchema,
     QT_TRANSLATE_NOOP("QObject", "Attribute Does Not Exist In LDAP Schema")},
    {Status::LdapUserNotFound, QT_TRANSLATE_NOOP("QObject", "Matching LDAP User Not Found")},
    {Status::LdapComputerNotFound,
     QT_TRANSLATE_NOOP("QObject", "An Expected LDAP Computer '%1' Was Not Found For This Client")},
};

constexpr char kAccounts[] = "accounts";

// Invalid for a data type that a custom field can't have.
QMetaType metaTypeOf(CustomFieldDataType type)
{
    // This switch decides which types can be loaded and converted. A type added here also needs
    // its case in choicesHaveDuplicates() and sampleValue(), whose defaults give false and an
    // empty variant.
    switch (type) {
    case ZTIFieldType::String:
        return QMetaType::fromType<QString>();
    case ZTIFieldType::Int:
        return QMetaType::fromType<int>();
    case ZTIFieldType::DateTime:
        return QMetaType::fromType<QDateTime>();
    case ZTIFieldType::Bool:
        return QMetaType::fromType<bool>();
    default:
        return {};
    }
}

// Qt would keep the low 32 bits and call that a success.
bool overflows(CustomFieldDataType type, const QVariant& value)
{
    bool isNumber = false;
    // Rounded first, as Qt rounds when it converts: 2147483647.4 still fits an int, 2147483647.6
    // doesn't. The negated range test also catches NaN, for which both comparisons are false. A
    // text that holds no number isn't an overflow.
    const double number = std::round(value.toDouble(&isNumber));
    return type == ZTIFieldType::Int && isNumber && !(number >= INT_MIN && number <= INT_MAX);
}

} // namespace

bool CustomField::isSupportedDataType(CustomFieldDataType type)
{
    return metaTypeOf(type).isValid();
}

QVariant CustomField::convertToDataType(CustomFieldDataType type, const QVariant& value)
{
    const QMetaType target = metaTypeOf(type);
    // canConvert() looks only at the types, convert() below at the content. For Int, "12" gives
    // 12, "abc" passes this test and gives 0, and 3000000000 is stopped here as too large and
    // gives an empty variant.
    if (value.isNull() || !target.isValid() || !value.canConvert(target) || overflows(type, value))
        return {};
    QVariant converted = value;
    // Where the content doesn't convert, the type's own empty value: a variant that isn't null.
    return converted.convert(target) ? converted : QVariant(target, QVariant(target).constData());
}

void CustomField::validate(const Fields& edited, const Fields& others)
{
    const QString name = fieldName();
    // The field skips itself by address, so the lists may contain it. Two fields whose names are
    // both empty count as a clash.
    const auto isAmong = [&](const Fields& fields, Qt::CaseSensitivity sensitivity) {
        return std::ranges::any_of(fields, [&](const Ptr& field) {
            return field.get() != this && field->fieldName().compare(name, sensitivity) == 0;
        });
    };
    const int before = errorCount();
    m_errors[DisplayNameEmpty] = displayName().isEmpty();
    m_errors[FieldNameEmpty] = name.isEmpty();
    m_errors[FieldNameNotUnique] = isAmong(edited, Qt::CaseInsensitive);
    // Set only without a clash inside the edit, so that one name isn't counted as two errors.
    // "Foo" clashes with an edited "foo", but not with a "foo" among the others.
    m_errors[FieldNameTaken] = !m_errors[FieldNameNotUnique] && isAmong(others, Qt::CaseSensitive);
    m_errors[FieldNameEndsWithUnderscore] = name.endsWith(u'_');
    m_errors[ChoicesEmpty] = isLimitedToChoices() && choices().isEmpty();
    m_errors[ChoicesNotUnique] =
        isLimitedToChoices() && choicesHaveDuplicates(dataType(), choices());
    m_errors[LdapAttributeNameEmpty] =
        provider() == Provider::LDAP && ldapAttributeName().isEmpty();
    m_errors[IdpAttributePathEmpty] = provider() == Provider::IDP && idpAttributePath().isEmpty();
    // Only the count is compared: when one error replaces another, nothing is emitted, and
    // hasError() tells which ones are set.
    if (errorCount() != before)
        emit errorCountChanged(errorCount());
}

bool CustomField::choicesHaveDuplicates(CustomFieldDataType type, const QVariantList& choices)
{
    // The type of the set passed in selects Value. Choices are compared after conversion, so "1"
    // and "01" are duplicates for Int but not for String; texts that differ in case are distinct.
    // The search stops at the first repeat.
    const auto repeats = [&]<typename Value>(std::set<Value> seen) {
        return std::ranges::any_of(choices, [&](const QVariant& choice) {
            return !seen.insert(convertToDataType(type, choice).value<Value>()).second;
        });
    };
    switch (type) {
    case ZTIFieldType::String:
        return repeats(std::set<QString>());
    case ZTIFieldType::Int:
        return repeats(std::set<int>());
    case ZTIFieldType::DateTime:
        return repeats(std::set<QDateTime>());
    default:
        return false;
    }
}

CustomFieldValueStatus CustomField::validateValue(QVariant& value) const
{
    if (isNullOrEmpty(value))
        return isLimitedToChoices() ? Status::ValueNotAcceptable : Status::Success;
    const QMetaType target = metaTypeOf(dataType());
    Status status = Status::Success;
    // The overflow test comes first because convert() would succeed with a wrong number. convert()
    // changes the value in place, and the next test needs it in that form; it also relies on
    // choices already converted by normalizeChoices(). For Int with the choices 5 and 7, "5"
    // becomes 5 and passes, "6" isn't acceptable, and "abc" is a conversion error, not the 0 that
    // convertToDataType() gives.
    if (target.isValid() && (overflows(dataType(), value) || !value.convert(target)))
        status = Status::ConversionError;
    else if (isLimitedToChoices() && !choices().contains(value))
        status = Status::ValueNotAcceptable;
    if (status != Status::Success)
        value = QVariant();
    return status;
}

QString CustomField::statusText(CustomFieldValueStatus status, const QString& argument)
{
    for (const auto& [known, text] : kStatusTexts) {
        // replace() leaves a text without %1 as it is, so any status may be passed with an
        // argument. A status that isn't in the table gives a null text.
        if (known == status)
            return QObject::tr(text).replace(QLatin1String("%1"), argument);
    }
    return {};
}

QVariant CustomField::previewValue() const
{
    // value(0) gives an empty variant if there are no choices, where an index would be out of
    // range.
    return isLimitedToChoices() ? choices().value(0) : sampleValue(dataType());
}

QVariant CustomField::sampleValue(CustomFieldDataType type)
{
    switch (type) {
    case ZTIFieldType::String:
        return QStringLiteral("Foo");
    case ZTIFieldType::Int:
        return 123;
    case ZTIFieldType::DateTime:
        return QDateTime::currentDateTimeUtc();
    case ZTIFieldType::Bool:
        return true;
    default:
        return {};
    }
}

const QList<CustomField::IdpAttribute>& CustomField::idpAttributes()
{
    // Built at the first call, so the labels keep the language that was active then. The order is
    // shared by idpAttributeIndex() and the cells of each row: "email" is 2 and "accounts", which
    // has no label, is 6.
    static const QList<IdpAttribute> attributes{
        {QObject::tr("Name"), "name"},
        {QObject::tr("UserName"), "short_name"},
        {QObject::tr("EMail"), "email"},
        {QObject::tr("First Name"), "first_name"},
        {QObject::tr("Last Name"), "last_name"},
        {QObject::tr("Full Name"), "full_name"},
        {{}, kAccounts},
    };
    return attributes;
}

int CustomField::idpAttributeIndex(const QString& key)
{
    const QList<IdpAttribute>& attributes = idpAttributes();
    const auto found = std::ranges::find(attributes, key, &IdpAttribute::key);
    return found == attributes.end() ? -1 : int(found - attributes.begin());
}

QVariant CustomField::idpAttributeRow(const QVariantMap& user)
{
    QVariantList row;
    // Each row has a cell for every attribute, so positions agree between users. A missing
    // attribute gives an empty variant, missing accounts an empty list.
    for (const IdpAttribute& attribute : idpAttributes())
        row.append(
            user.value(attribute.key, attribute.key == kAccounts ? QVariantList() : QVariant()));
    return row;
}

QVariantList CustomField::idpAttributeRows(const std::vector<QVariantMap>& users)
{
    QVariantList rows;
    for (const QVariantMap& user : users)
        rows.append(idpAttributeRow(user));
    return rows;
}
