// A tree of rules, made ready to be asked about one client after the other.
#pragma once

#include "smartgroups/rules/directory_members.h"
#include "smartgroups/rules/rule.h"

#include <QVarLengthArray>

#include <functional>
#include <map>
#include <unordered_map>

class QHostAddress;

// Entries of the directory by their ids.
using DirectoryEntries = QVarLengthArray<quint32, 2>;

// What rules can ask about one client.
struct PerUserExpressionData {
    ucgid_t ucgId = 0;
    quint8 platform = 0;   // 0: none is known, as of every mobile device
    int iosDeviceType = 0; // see IosDeviceType
    QString name;
    QString comment;
    QString address;      // empty without one
    QString subnet;       // the same
    QString authUsername; // in lower case
    DirectoryEntries ldapUserEntries;
    DirectoryEntries ldapComputerEntries;

    void setAddress(const QHostAddress& ipAddress);
};

struct DirectoryGroup {
    QString dn;
    bool isRecursive;

    static DirectoryGroup namedBy(const ExpressionRule& rule);
    bool operator<(const DirectoryGroup& other) const
    {
        return std::tie(dn, isRecursive) < std::tie(other.dn, other.isRecursive);
    }
};

// What the values of rules stand for in one pass. What isn't here stands for nobody.
struct EvaluationContext {
    std::unordered_map<HashTaggedJsonQuery, UcgIDVector> reportResults;
    std::map<DirectoryGroup, DirectoryMembers> groupMembers;
};

class ExpressionBuilder {
public:
    using Predicate = std::function<bool(const PerUserExpressionData&)>;

    // False when there is nothing to ask: no rule, or logical rules alone. Then nobody matches.
    // Neither argument is needed afterwards.
    bool setRule(const Rule* root, const EvaluationContext& context);

    // Any number of threads may ask.
    bool evaluate(const PerUserExpressionData& client) const { return m_tree && m_tree(client); }

private:
    Predicate m_tree;
};
