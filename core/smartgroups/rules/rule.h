// The condition for being in a smart group: a tree whose leaves compare something about a client
// with a value. Any thread may read a tree that nobody changes.
#pragma once

#include "rest/hash_tagged_json_query.h"
#include "smartgroups/rules/fields.h"

#include <memory>

class LogicalRule;

class Rule {
public:
    Rule() = default;
    Rule(const Rule&) = delete;
    Rule& operator=(const Rule&) = delete;
    virtual ~Rule() = default;

    // For people, a line for each rule.
    virtual QString toString() const = 0;
    // The rule among whose children it is; null for a root.
    LogicalRule* parent() const { return m_parent; }

    bool flag = false; // for whoever has loaded the tree; means nothing here

private:
    friend class LogicalRule;
    LogicalRule* m_parent = nullptr;
};

using RulePtr = std::shared_ptr<Rule>;

// All or any of its children, none of which is null.
class LogicalRule : public Rule {
public:
    explicit LogicalRule(LogicalOperator::Type type = LogicalOperator::All) { setOperator(type); }
    ~LogicalRule() override { setChildren({}); }

    const LogicalOperator& logicalOperator() const { return *m_operator; }
    void setOperator(LogicalOperator::Type type) { m_operator = LogicalOperator::forType(type); }

    const QList<RulePtr>& children() const { return m_children; }
    int indexOf(const Rule* child) const; // -1 for a stranger
    void appendChild(const RulePtr& child) { insertChild(child, int(m_children.size())); }
    void insertChild(const RulePtr& child, int position);
    void replaceChildAt(int index, const RulePtr& child);
    void setChildren(QList<RulePtr> children);
    // False when there is no such child.
    bool removeChildAt(int index);
    bool removeChild(const Rule* child) { return removeChildAt(indexOf(child)); }

    QString toString() const override;

    bool isIncomplete = false; // a child has been left out that couldn't be read

private:
    const LogicalOperator* m_operator;
    QList<RulePtr> m_children;
};

class ExpressionRule : public Rule {
public:
    ExpressionRule(ExpressionField::Type field, ExpressionOperator::Type comparison,
                   const QVariant& value = {});

    const ExpressionField& field() const { return *m_field; }
    // Another field brings its first operator and its data type with it.
    void setField(ExpressionField::Type type);

    const ExpressionOperator& expressionOperator() const { return *m_operator; }
    void setOperator(ExpressionOperator::Type type)
    {
        m_operator = ExpressionOperator::forType(type);
    }

    const ExpressionDataType& dataType() const { return *ExpressionDataType::forType(m_dataType); }
    // Only a directory field has a choice: whether the groups in a group count.
    void applyDataType(ExpressionDataType::Type type);

    const QVariant& value() const { return m_value; }
    void setValue(const QVariant& value) { m_value = value; }

    QString toString() const override;

private:
    const ExpressionField* m_field;
    const ExpressionOperator* m_operator;
    ExpressionDataType::Type m_dataType;
    QVariant m_value;
};

// In the order in which they are written. The root may be null.
QList<const ExpressionRule*> collectExpressionRules(const Rule* root);
QList<const ExpressionRule*> collectExpressionRulesOfRhsType(const Rule* root,
                                                             ExpressionDataType::Type type);
// Whether every rule in its definition could be read. What is left of any other tree holds for
// other clients than the definition does. An option that isn't known is no obstacle: it is
// nobody's.
bool isWhole(const Rule* root);
// What the inventory has to answer before the tree can be evaluated.
UniqueJsonQueries inventoryQueriesOf(const Rule* root);
