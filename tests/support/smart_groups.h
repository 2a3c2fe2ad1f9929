// Definitions of smart groups, written as the web application would.
//
//     database.run(smartGroup(7, allOf({rule("client_name", "begins", "LAB")})));
#pragma once

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

// Builds one condition for allOf() or anyOf(). Without a data type it is derived from the source;
// one that is passed in is kept.
inline QJsonObject rule(const QString& source, const QString& comparison,
                        const QJsonValue& qualifier, QString dataType = {})
{
    // The first match wins, so the ldap prefix goes before the endings. "client_platform" gives
    // "options", "client_name" falls through to "string".
    if (dataType.isEmpty())
        dataType = source.startsWith("ldap") ? "ldap_group_specifier_recursive"
                   : source.endsWith("platform") || source.endsWith("type") ? "options"
                   : source == "inventory"                                  ? "query"
                   : source == "client_ip"                                  ? "ip"
                                                                            : "string";
    return {{"source", source},
            {"data_type", dataType},
            {"operator", comparison},
            {"qualifier", qualifier}};
}

// Reports (support/reports.h) can answer it.
inline QJsonObject inReport(const QString& name, const QString& component = "Client")
{
    // The source "inventory" makes rule() choose the data type "query", and the qualifier is an
    // object here instead of a plain value.
    return rule("inventory", "in", QJsonObject{{"name", name}, {"main_component", component}});
}

// The rules sit two levels down, as criteria.expressions beside criteria.logic. The result is
// compact JSON, which smartGroup() takes as its definition.
inline QByteArray definitionOf(const QString& logic, const QJsonArray& rules)
{
    const QJsonObject criteria{{"logic", logic}, {"expressions", rules}};
    return QJsonDocument({{"type", "smart_group"}, {"version", 2}, {"criteria", criteria}})
        .toJson(QJsonDocument::Compact);
}
// `logic` is there for anyOf(), which differs in that one word.
inline QByteArray allOf(const QList<QJsonObject>& rules, const QString& logic = "all")
{
    QJsonArray array;
    for (const QJsonObject& one : rules)
        array.append(one);
    return definitionOf(logic, array);
}
inline QByteArray anyOf(const QList<QJsonObject>& rules)
{
    return allOf(rules, "any");
}

// Statements that make the group, whose filter gets the same id, or give it other rules.
inline QString smartGroup(int id, const QByteArray& definition, bool isFast = false)
{
    // For an id that exists, the group row stays as it is and the filter gets new filter_data
    // alone, so isFast counts just the first time. The definition travels as PostgreSQL's hex form
    // of bytea: its leading "{" becomes \x7b, and quotes in the JSON can't end the SQL literal.
    return QString("INSERT INTO admin.user_clone_group (id, type, name, flags) "
                   "VALUES (%1, 14, 'Group %1', 2) ON CONFLICT DO NOTHING;"
                   "INSERT INTO admin.smart_filter VALUES (%1, %1, '\\x%2', %3) "
                   "ON CONFLICT (id) DO UPDATE SET filter_data = EXCLUDED.filter_data;")
        .arg(QString::number(id), definition.toHex(), isFast ? "true" : "false");
}

// What a model update does to the filters.
inline const QString kPublishFilters =
    "DELETE FROM admin.smart_filter_copy WHERE id NOT IN (SELECT id FROM admin.smart_filter);"
    "INSERT INTO admin.smart_filter_copy SELECT * FROM admin.smart_filter "
    "ON CONFLICT (id) DO UPDATE SET filter_data = EXCLUDED.filter_data;";

// Clients as they are after a model update. The machine id is "m" and the id.
inline QString desktopClient(int id, const QString& name)
{
    // The name is put between SQL quotes as it is, so it must not contain an apostrophe. The user
    // row gets no id here; ucg_id ties it to the group.
    return QString("INSERT INTO admin.user_clone_group (id, type, name) VALUES (%1, 13, '%2');"
                   "INSERT INTO admin.user (ucg_id, name, unique_machine_id, platform, state, "
                   "new_user_flag) VALUES (%1, '%2', 'm%1', 'L', 0, 0);")
        .arg(QString::number(id), name);
}
inline QString mobileClient(int id, int type, const QString& name)
{
    // `type` goes into both the group and the mobile_user row, so the two agree.
    return QString("INSERT INTO admin.user_clone_group (id, type, name) VALUES (%1, %2, '%3');"
                   "INSERT INTO admin.mobile_client_info VALUES (%1, 'm%1');"
                   "INSERT INTO admin.mobile_user (ucg_id, unique_machine_id, name, type) "
                   "VALUES (%1, 'm%1', '%3', %2);")
        .arg(QString::number(id), QString::number(type), name);
}

// Both read as "7:101,102 8:101".
inline const QString kStoredMembers =
    "SELECT string_agg(line, ' ' ORDER BY line) FROM (SELECT smart_group_ucg_id || ':' || "
    "string_agg(member_ucg_id::text, ',' ORDER BY member_ucg_id) AS line "
    "FROM admin.smart_group_membership GROUP BY smart_group_ucg_id) lines";
// Groups the rows of type 15 by their parent and lists the original ids. Lines are sorted as text,
// so parent 10 comes before parent 7, while the ids within a line follow their column's own order.
inline const QString kClonesInTree =
    "SELECT string_agg(line, ' ' ORDER BY line) FROM (SELECT parent_id || ':' || "
    "string_agg(original_id::text, ',' ORDER BY original_id) AS line "
    "FROM admin.user_clone_group WHERE type = 15 GROUP BY parent_id) lines";

// What the companion answers to a report of these clients.
inline QJsonObject reportAnswer(const QList<int>& clients)
{
    // Each client becomes a row with one column: {101, 102} gives the values [[101],[102]] and
    // filter_results 2. An empty list gives 0 and an empty array.
    QJsonArray rows;
    for (const int client : clients)
        rows.append(QJsonArray{client});
    return {{"filter_results", rows.size()}, {"values", rows}};
}
