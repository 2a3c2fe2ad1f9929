#include "smartgroups/rules/rule.h"

#include "rest/json.h"
#include "runtime/text.h"

#include <algorithm>

int LogicalRule::indexOf(const Rule* child) const
{
    for (int index = 0; index < m_children.size(); ++index) {
        if (m_children[index].get() == child)
            return index;
    }
    return -1;
}

void LogicalRule::insertChild(const RulePtr& child, int position)
{
    child->m_parent = this;
    m_children.insert(position, child);
}

void LogicalRule::replaceChildAt(int index, const RulePtr& child)
{
    m_children[index]->m_parent = nullptr;
    child->m_parent = this;
    m_children[index] = child;
}

void LogicalRule::setChildren(QList<RulePtr> children)
{
    for (const RulePtr& child : std::as_const(m_children)) {
        if (child->m_parent == this)
            child->m_parent = nullptr;
    }
    m_children = std::move(children);
    for (const RulePtr& child : std::as_const(m_children))
        child->m_parent = this;
}

bool LogicalRule::removeChildAt(int index)
{
    if (index < 0 || index >= m_children.size())
        return false;
    m_children.takeAt(index)->m_parent = nullptr;
    return true;
}

QString LogicalRule::toString() const
{
    QString text = fillText("Logical (%1), with %2 children", m_operator->name, m_children.size());
    for (const RulePtr& child : m_children)
        text += QLatin1String("\r\n") + child->toString();
    return text;
}

ExpressionRule::ExpressionRule(ExpressionField::Type field, ExpressionOperator::Type comparison,
                               const QVariant& value)
    : m_field(ExpressionField::forType(field)), m_operator(ExpressionOperator::forType(comparison)),
      m_dataType(m_field->dataType), m_value(value)
{}

void ExpressionRule::setField(ExpressionField::Type type)
{
    if (m_field->type == type)
        return;
    if (m_field->clearsValueOnFieldChange())
        m_value.clear();
    m_field = ExpressionField::forType(type);
    m_dataType = m_field->dataType;
    setOperator(m_field->firstOperator);
}

void ExpressionRule::applyDataType(ExpressionDataType::Type type)
{
    if (m_field->isDirectoryField() && m_field->isDataTypeAllowed(type))
        m_dataType = type;
}

QString ExpressionRule::toString() const
{
    const QString head = fillText("%1 %2 %3", m_field->displayName(), m_operator->displayName(),
                                  dataType().displayName());
    if (m_value.canConvert<QStringList>()) {
        const QStringList texts = m_value.toStringList();
        return fillText("%1 (value=%2 num items %3)", head, texts.join(QLatin1String(", ")),
                        texts.size());
    }
    if (m_value.canConvert<QString>()) {
        const QString text = m_value.toString();
        return fillText("%1 (value=%2, length of value=%3)", head, text, text.size());
    }
    if (m_field->type == ExpressionField::Report)
        return fillText("%1 (query is %2)", head, toJsonBody(m_value));
    return {};
}

QList<const ExpressionRule*> collectExpressionRules(const Rule* root)
{
    if (const auto* expression = dynamic_cast<const ExpressionRule*>(root))
        return {expression};
    QList<const ExpressionRule*> rules;
    if (const auto* logical = dynamic_cast<const LogicalRule*>(root)) {
        for (const RulePtr& child : logical->children())
            rules += collectExpressionRules(child.get());
    }
    return rules;
}

QList<const ExpressionRule*> collectExpressionRulesOfRhsType(const Rule* root,
                                                             ExpressionDataType::Type type)
{
    QList<const ExpressionRule*> rules = collectExpressionRules(root);
    rules.removeIf([type](const ExpressionRule* rule) { return rule->dataType().type != type; });
    return rules;
}

bool isWhole(const Rule* root)
{
    const auto* const logical = dynamic_cast<const LogicalRule*>(root);
    if (!logical)
        return root != nullptr;
    return !logical->isIncomplete &&
           std::ranges::all_of(logical->children(),
                               [](const RulePtr& child) { return isWhole(child.get()); });
}

UniqueJsonQueries inventoryQueriesOf(const Rule* root)
{
    UniqueJsonQueries queries;
    for (const auto* rule : collectExpressionRulesOfRhsType(root, ExpressionDataType::Query))
        queries.emplace(rule->value().toMap());
    return queries;
}
