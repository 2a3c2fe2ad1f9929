// How rules compare and combine: two tables. The numbers and the keys are stored in definitions.
#pragma once

#include "runtime/ids.h"

#include <QList>
#include <QVariant>

// The clients that an inventory query has returned, ascending.
using UcgIDVector = QList<ucgid_t>;

struct LogicalOperator {
    enum Type { Any = 0, All = 1 };

    Type type;
    const char* key;
    const char* label; // not translated yet
    const char* name;  // in the description of a rule

    // Null for what there isn't. Keys are case-sensitive.
    static const LogicalOperator* forType(int type);
    static const LogicalOperator* forKey(const QString& key);

    QString displayName() const;
};

struct ExpressionOperator {
    enum Type {
        In = 0,
        Is = 1,
        Contains = 2,
        Begins = 3,
        Ends = 4,
        Less = 5,
        Greater = 6,
        LessOrEqual = 7,
        GreaterOrEqual = 8,
        NotIn = 10,
    };

    Type type;
    const char* key;
    const char* label;
    // For values of any type: the client's, then the rule's. Only ordering ignores case.
    bool (*evaluate)(const QVariant& lhs, const QVariant& rhs);

    static const ExpressionOperator* forType(int type);
    static const ExpressionOperator* forKey(const QString& key);

    QString displayName() const;
};

// Whether the value, or one element of a value that is a list, is in the list. A text is no list.
bool variantIn(const QVariant& container, const QVariant& value);

// Values of different types are compared as dates or as numbers where both can be read so, else by
// their kinds. No value at all comes last.
bool variantLessThan(const QVariant& left, const QVariant& right, Qt::CaseSensitivity sensitivity,
                     bool isLocaleAware);
