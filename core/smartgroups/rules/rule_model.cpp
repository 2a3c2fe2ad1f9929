#include "smartgroups/rules/rule_model.h"

QModelIndex RuleModel::index(int row, int column, const QModelIndex& parent) const
{
    const LogicalRule* const rule = logicalRuleFor(parent);
    if (row < 0 || column < 0 || !rule || row >= rule->children().size())
        return {};
    return createIndex(row, column, rule->children()[row].get());
}

QModelIndex RuleModel::parent(const QModelIndex& index) const
{
    const Rule* const above = ruleFor(index)->parent();
    if (!above || !above->parent())
        return {};
    return createIndex(above->parent()->indexOf(above), 0, above);
}

int RuleModel::rowCount(const QModelIndex& parent) const
{
    const LogicalRule* const rule = logicalRuleFor(parent);
    return rule && parent.column() <= 0 ? int(rule->children().size()) : 0;
}

QVariant RuleModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (section == 0 && orientation == Qt::Horizontal && role == Qt::DisplayRole)
        return tr("Expression");
    return {};
}

bool RuleModel::removeRows(int row, int count, const QModelIndex& parent)
{
    LogicalRule* const rule = logicalRuleFor(parent);
    if (!rule || row < 0 || count < 1 || count > rule->children().size() - row)
        return false;
    beginRemoveRows(parent, row, row + count - 1);
    while (count-- > 0)
        rule->removeChildAt(row);
    endRemoveRows();
    return true;
}

Rule* RuleModel::ruleFor(const QModelIndex& index) const
{
    return index.isValid() ? static_cast<Rule*>(index.internalPointer()) : m_root.get();
}

LogicalRule* RuleModel::logicalRuleFor(const QModelIndex& index) const
{
    return dynamic_cast<LogicalRule*>(ruleFor(index));
}

bool RuleModel::appendRule(const RulePtr& rule)
{
    if (!rule)
        return false;
    beginInsertRows({}, rowCount(), rowCount());
    m_root->appendChild(rule);
    endInsertRows();
    return true;
}

void RuleModel::removeRule(const Rule* rule)
{
    removeRows(m_root->indexOf(rule), 1);
}

bool RuleModel::replaceRule(const QModelIndex& index, const RulePtr& rule)
{
    LogicalRule* const above = ruleFor(index)->parent();
    if (!above || !rule)
        return false;
    const QModelIndex parentIndex = parent(index);
    const int row = index.row();
    removeRows(row, 1, parentIndex);
    beginInsertRows(parentIndex, row, row);
    above->insertChild(rule, row);
    endInsertRows();
    return true;
}
