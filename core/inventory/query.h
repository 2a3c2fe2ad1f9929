// A report or the query of a smart group: which components of the inventory it looks at, which
// columns it returns, and a tree of criteria. Read from the map that the web application stores.
#pragma once

#include "inventory/component_registry.h"

#include <vector>

// A column to return. The display name may be empty.
struct InventoryQueryField {
    QString component;
    QString column;
    QString displayName;

    static InventoryQueryField fromVariantMap(const QVariantMap& map);
    QVariantMap toVariantMap() const;
    bool operator==(const InventoryQueryField&) const = default;
};

struct InventoryQueryCriterion {
    QString component;
    QString column;
    QString operatorKey;
    QVariant qualifier; // what the operator compares with; a list for "in"
    QString unit;
    bool isNot = false;

    static InventoryQueryCriterion fromVariantMap(const QVariantMap& map);
    // Null texts are left out, and so is a "not" that is false.
    QVariantMap toVariantMap() const;
};

struct InventoryQueryNode;

struct InventoryQueryGroup {
    QString logic; // the word that joins the expressions
    QList<InventoryQueryNode> expressions;

    InventoryQueryGroup() = default;
    InventoryQueryGroup(const InventoryQueryNode& node, const QString& logic);
    void append(const InventoryQueryNode& node);
};

// Only the member that the kind names is used.
struct InventoryQueryNode {
    enum Kind { None, Criterion, Group };

    Kind kind = None;
    InventoryQueryCriterion criterion;
    InventoryQueryGroup group;

    static InventoryQueryNode fromVariantMap(const QVariantMap& map);
    QVariantMap toVariantMap() const;
    bool isEmpty() const;
    QList<InventoryQueryCriterion> criteria() const; // of the whole tree, depth first
};

struct NamedId {
    quint32 id = 0;
    QString name;

    static NamedId fromVariantMap(const QVariantMap& map);
    QVariantMap toVariantMap() const; // the name alone
};

struct Query {
    QString mainComponent;
    QString name;
    QList<InventoryQueryField> columns;
    InventoryQueryNode criteria;
    QString sortColumn;
    bool isAscending = true;
    QVariantMap others; // entries of the map that nobody here reads, such as "options"

    static Query fromVariantMap(const QVariantMap& map);
    QVariantMap toVariantMap() const;

    // False when the inventory service couldn't answer it: no main component, no columns, or a
    // criterion that compares with nothing.
    bool isValid() const;
};

QString querySortColumn(const QVariantMap& query);
bool querySortAscending(const QVariantMap& query);

bool isQualifierEmpty(ZTIFieldType type, const QVariant& qualifier, const QString& operatorKey);

using QueryReturnField = InventoryQueryField;
using QueryReturnFieldList = std::vector<QueryReturnField>;
Q_DECLARE_METATYPE(QueryReturnFieldList)

// Describes the columns of the query's results; a column "*" stands for all that are no relations.
QueryReturnFieldList queryReturnFields(const Query& query);
