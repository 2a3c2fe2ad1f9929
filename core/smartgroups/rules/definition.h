// The bytes in which a smart group's rules are stored. JSON is read and written:
//
//     {"type": "smart_group", "version": 2, "criteria": {"logic": "all", "expressions": [
//         {"source": "client_name", "data_type": "string", "operator": "begins", "qualifier":
//         "L"}]}}
//
// What doesn't begin with a brace is in the binary form of earlier versions, which is only read.
#pragma once

#include "smartgroups/rules/rule.h"

// Null for no bytes and, with the reason in the log, for a definition that is refused. A rule that
// can't be read is logged and left out: see `isWhole`. The root gets `flag`.
RulePtr deserializeSmartGroupDefinition(const QByteArray& definition, bool flag = false);

// JSON holds one logical rule, the root: without it the result is empty, and further ones are left
// out. Both are logged.
QByteArray serializeSmartGroupDefinition(const Rule* root);

// For the group that stands for a directory's: its own computers, and the users at any depth.
QByteArray directoryGroupDefinition(const QString& dn, const QString& name);
