/*
 * Holds the tables of fields and data types and answers questions about them. Lookups by number or
 * key return pointers to constant rows, which stay valid for the whole run and are not to be
 * freed. A field's row names its range of operators, its data types and, for fields with fixed
 * choices, a function that lists these. Texts are translated when asked for, not when the tables
 * are built.
 */
#include "smartgroups/rules/fields.h"

#include "runtime/names/platforms.h"
#include "smartgroups/rules/table.h"

#include <QObject>

namespace {

using enum ExpressionDataType::Type;
using enum ExpressionField::Type;
using enum ExpressionOperator::Type;

// The labels are only marked for translation here. `displayName` has to look them up in the same
// context, "QObject", or they would stay untranslated.
constexpr ExpressionDataType kDataTypes[] = {
    {Text, "string", QT_TRANSLATE_NOOP("QObject", "Text Literal")},
    {Address, "ip", QT_TRANSLATE_NOOP("QObject", "IP Address")},
    {RecursiveGroup, "ldap_group_specifier_recursive", QT_TRANSLATE_NOOP("QObject", "LDAP Spec")},
    {DirectGroup, "ldap_group_specifier_non_recursive",
     QT_TRANSLATE_NOOP("QObject", "LDAP Spec NonRec")},
    {Option, "options", QT_TRANSLATE_NOOP("QObject", "Text Replacement ID")},
    {Query, "query", QT_TRANSLATE_NOOP("QObject", "Query")},
};

// One code serves as both value and key: a rule holds 119 as a number, while the definition stores
// the character "w".
QList<FieldOption> platformOptions()
{
    QList<FieldOption> options;
    for (const PlatformChoice& choice : smartGroupPlatformChoices())
        options.append({int(choice.code), QChar(choice.code), choice.description});
    return options;
}

// The numbers are what `hasDeviceType` compares with the client's type; the last one stands there
// for the three before it.
QList<FieldOption> deviceTypeOptions()
{
    return {
        {int(kIPad), "ipad", QObject::tr("iPad", "IOSDeviceTypeField")},
        {int(kIPod), "ipod", QObject::tr("iPod", "IOSDeviceTypeField")},
        {int(kIPhone), "iphone", QObject::tr("iPhone", "IOSDeviceTypeField")},
        {int(kAnyIosDevice), "any_ios", QObject::tr("Any iOS Device", "IOSDeviceTypeField")},
    };
}

// clang-format off
constexpr ExpressionField kFields[] = {
    {ClientName, "client_name", QT_TRANSLATE_NOOP("QObject", "Client Name"), Is, Greater, Text, Text},
    {ClientComment, "client_comment", QT_TRANSLATE_NOOP("QObject", "Client Comment"), Is, Greater, Text, Text},
    {Platform, "client_platform", QT_TRANSLATE_NOOP("QObject", "Client OS Platform"), Is, Is, Option, Option, platformOptions},
    {IpAddress, "client_ip", QT_TRANSLATE_NOOP("QObject", "Client IP Address"), Is, Ends, Address, Address},
    {IpSubnet, "client_subnet", QT_TRANSLATE_NOOP("QObject", "Client IP Subnet"), Is, Ends, Text, Address},
    {LdapUser, "ldap_user", QT_TRANSLATE_NOOP("QObject", "LDAP User"), In, In, RecursiveGroup, DirectGroup},
    {LegacyInventory, "legacy_inventory", QT_TRANSLATE_NOOP("QObject", "Old Inventory (9.x)"), In, In, Text, Text},
    {LdapComputer, "ldap_computer", QT_TRANSLATE_NOOP("QObject", "LDAP Computer"), In, In, RecursiveGroup, DirectGroup},
    {DeviceType, "ios_device_type", QT_TRANSLATE_NOOP("QObject", "iOS Device Type"), Is, Is, Option, Option, deviceTypeOptions},
    {Report, "inventory", QT_TRANSLATE_NOOP("QObject", "Report"), In, In, Query, Query},
};
// clang-format on

template <typename Member>
FieldOption findOption(const ExpressionField& field, Member FieldOption::*member,
                       const Member& wanted)
{
    // Fields with free values have no function to call. The list is built anew for each search, so
    // its names follow the current language, and the first match wins.
    if (field.options) {
        for (const FieldOption& option : field.options()) {
            if (option.*member == wanted)
                return option;
        }
    }
    return {};
}

} // namespace

const ExpressionDataType* ExpressionDataType::forType(int type)
{
    return rowOfType(kDataTypes, type);
}

const ExpressionDataType* ExpressionDataType::forKey(const QString& key)
{
    return rowOfKey(kDataTypes, key);
}

QString ExpressionDataType::displayName() const
{
    return QObject::tr(label);
}

const ExpressionField* ExpressionField::forType(int type)
{
    return rowOfType(kFields, type);
}

const ExpressionField* ExpressionField::forKey(const QString& key)
{
    return rowOfKey(kFields, key);
}

// The map sorts by the number of the field, whatever the order of the table. Of the ten rows nine
// are offered; old rules with the tenth can still be read through `forType` and `forKey`.
QMap<ExpressionField::Type, QString> ExpressionField::availableFields()
{
    QMap<Type, QString> names;
    for (const ExpressionField& field : kFields) {
        if (field.type != LegacyInventory)
            names.insert(field.type, field.displayName());
    }
    return names;
}

QString ExpressionField::displayName() const
{
    return QObject::tr(label);
}

// Takes the numbers from the first operator to the last, both included. A field with Is twice
// allows that one alone.
QList<ExpressionOperator::Type> ExpressionField::allowedOperatorTypes() const
{
    QList<ExpressionOperator::Type> types;
    // This relies on how the operators are numbered: one added in the middle of a range is offered
    // by each field whose range spans it.
    for (int number = firstOperator; number <= lastOperator; ++number)
        types.append(ExpressionOperator::Type(number));
    return types;
}

// Keys are compared exactly, case included.
FieldOption ExpressionField::optionForKey(const QString& key) const
{
    return findOption(*this, &FieldOption::key, key);
}

FieldOption ExpressionField::optionForValue(const QVariant& value) const
{
    return findOption(*this, &FieldOption::value, value);
}
