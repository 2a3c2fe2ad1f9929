// What the readers of the two forms of a definition share; all others use definition.h.
#pragma once

#include "smartgroups/rules/rule.h"

RulePtr readLegacyDefinition(const QByteArray& definition);

// One of the things that a stored rule names: its row, if there is one, and how it was named.
template <typename Row>
struct Named {
    const Row* row;
    QString as;
};

// Without its value yet. Null, with the reason in the log, when something is unknown or doesn't
// fit. `operatorsBy` says how the form names operators.
std::shared_ptr<ExpressionRule> makeStoredRule(const Named<ExpressionField>& field,
                                               const Named<ExpressionDataType>& dataType,
                                               const Named<ExpressionOperator>& comparison,
                                               const char* operatorsBy);
