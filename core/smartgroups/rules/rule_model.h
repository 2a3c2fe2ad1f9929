// A tree of rules for Qt's item views, and the changes that an editor makes to it. It holds nothing
// to display: a view draws the rule of an index itself. The invalid index stands for the root.
#pragma once

#include "smartgroups/rules/rule.h"

#include <QAbstractItemModel>

class RuleModel : public QAbstractItemModel {
    Q_OBJECT
public:
    using QAbstractItemModel::QAbstractItemModel;

    QModelIndex index(int row, int column, const QModelIndex& parent = {}) const override;
    QModelIndex parent(const QModelIndex& index) const override;
    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return 1; }
    QVariant data(const QModelIndex&, int = Qt::DisplayRole) const override { return {}; }
    bool setData(const QModelIndex&, const QVariant&, int = Qt::EditRole) override { return true; }
    QVariant headerData(int section, Qt::Orientation orientation,
                        int role = Qt::DisplayRole) const override;
    bool removeRows(int row, int count, const QModelIndex& parent = {}) override;

    Rule* ruleFor(const QModelIndex& index) const;
    bool hasRules() const { return !m_root->children().isEmpty(); }
    bool rootFlag() const { return m_root->flag; }

    // Below the root.
    bool appendRule(const RulePtr& rule);
    void removeRule(const Rule* rule);
    // False for the root.
    bool replaceRule(const QModelIndex& index, const RulePtr& rule);

private:
    LogicalRule* logicalRuleFor(const QModelIndex& index) const; // null for another rule

    const std::unique_ptr<LogicalRule> m_root = std::make_unique<LogicalRule>();
};
