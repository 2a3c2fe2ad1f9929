// What a rule can ask about a client, and of which type its value is: two tables. The numbers and
// the keys are stored in definitions.
#pragma once

#include "smartgroups/rules/operators.h"

#include <QMap>

struct ExpressionDataType {
    enum Type {
        Text = 0,
        Address = 1,
        RecursiveGroup = 2, // a directory group with all groups in it
        DirectGroup = 3,
        Option = 4,
        Query = 5, // of the inventory
    };

    Type type;
    const char* key;
    const char* label; // not translated yet

    // Null for what there isn't. Keys are case-sensitive.
    static const ExpressionDataType* forType(int type);
    static const ExpressionDataType* forKey(const QString& key);

    QString displayName() const;
};

struct FieldOption {
    QVariant value; // what a rule holds
    QString key;    // what a definition stores
    QString displayName;
};

// The options of the field DeviceType, and what the web application calls the devices.
enum IosDeviceType { kIPad = 1, kIPod = 2, kIPhone = 3, kAnyIosDevice = 4 };

struct ExpressionField {
    enum Type {
        ClientName = 0,
        ClientComment = 1,
        Platform = 2,
        IpAddress = 3,
        IpSubnet = 4, // the third part of the address
        LdapUser = 5,
        LegacyInventory = 6, // can be read, but is offered no more
        LdapComputer = 7,
        DeviceType = 8,
        Report = 9,
    };

    Type type;
    const char* key;
    const char* label;
    // An editor offers these and all between; a stored rule may name any.
    ExpressionOperator::Type firstOperator;
    ExpressionOperator::Type lastOperator;
    ExpressionDataType::Type dataType;
    ExpressionDataType::Type otherDataType; // allowed as well
    QList<FieldOption> (*options)() = nullptr;

    static const ExpressionField* forType(int type);
    static const ExpressionField* forKey(const QString& key);
    // What an editor offers, with the display names.
    static QMap<Type, QString> availableFields();

    QString displayName() const;
    QList<ExpressionOperator::Type> allowedOperatorTypes() const;
    bool isDataTypeAllowed(ExpressionDataType::Type candidate) const
    {
        return candidate == dataType || candidate == otherDataType;
    }
    bool isDirectoryField() const { return dataType == ExpressionDataType::RecursiveGroup; }
    // Whether its values mean nothing to any other field.
    bool clearsValueOnFieldChange() const { return options || type == LegacyInventory; }

    // An option without value and texts when there is none.
    FieldOption optionForKey(const QString& key) const;
    FieldOption optionForValue(const QVariant& value) const;
};
