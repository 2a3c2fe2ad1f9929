/*
 * Turns stored reports and group queries from maps into typed structures and back, and answers
 * questions about them. Query::fromVariantMap() takes the entries it knows out of a copy of the
 * map and keeps the remainder in `others`, from which toVariantMap() starts, so unknown entries
 * survive a round trip. Criteria form a tree that is read and written recursively; isValid()
 * flattens it and checks each qualifier against its field's type. The component registry supplies
 * those types, and the display names of result columns that lack one.
 */
#include "inventory/query.h"

#include "runtime/names/rest_keys.h"

#include <algorithm>

namespace {

constexpr QLatin1StringView kSortColumn("sort_column");
constexpr QLatin1StringView kSortOrder("sort_order");
constexpr QLatin1StringView kAscending("asc");

// An absent key reads as a null text, and leaving null out here keeps it absent when written. An
// empty text that isn't null is written.
void insertText(QVariantMap& map, QLatin1StringView key, const QString& text)
{
    if (!text.isNull())
        map.insert(key, text);
}

} // namespace

InventoryQueryField InventoryQueryField::fromVariantMap(const QVariantMap& map)
{
    return {map.value(rest_keys::kComponent).toString(), map.value(rest_keys::kColumn).toString(),
            map.value(rest_keys::kDisplayName).toString()};
}

QVariantMap InventoryQueryField::toVariantMap() const
{
    QVariantMap map;
    insertText(map, rest_keys::kComponent, component);
    insertText(map, rest_keys::kColumn, column);
    insertText(map, rest_keys::kDisplayName, displayName);
    return map;
}

InventoryQueryCriterion InventoryQueryCriterion::fromVariantMap(const QVariantMap& map)
{
    InventoryQueryCriterion criterion;
    criterion.component = map.value(rest_keys::kComponent).toString();
    criterion.column = map.value(rest_keys::kColumn).toString();
    criterion.operatorKey = map.value(rest_keys::kOperator).toString();
    // Stays a variant, as its type depends on the operator and the field; isQualifierEmpty()
    // interprets it later.
    criterion.qualifier = map.value(rest_keys::kQualifier);
    criterion.unit = map.value(rest_keys::kUnit).toString();
    criterion.isNot = map.value(rest_keys::kNot).toBool();
    return criterion;
}

QVariantMap InventoryQueryCriterion::toVariantMap() const
{
    QVariantMap map;
    insertText(map, rest_keys::kColumn, column);
    insertText(map, rest_keys::kOperator, operatorKey);
    // Written even when null, unlike the texts around it.
    map.insert(rest_keys::kQualifier, qualifier);
    insertText(map, rest_keys::kComponent, component);
    insertText(map, rest_keys::kUnit, unit);
    if (isNot)
        map.insert(rest_keys::kNot, true);
    return map;
}

InventoryQueryGroup::InventoryQueryGroup(const InventoryQueryNode& node, const QString& logic)
    : logic(logic), expressions{node}
{}

void InventoryQueryGroup::append(const InventoryQueryNode& node)
{
    expressions.append(node);
}

InventoryQueryNode InventoryQueryNode::fromVariantMap(const QVariantMap& map)
{
    InventoryQueryNode node;
    // The key for expressions alone decides that a map is a group, even if its list is empty. Any
    // other map with entries is a criterion, and an empty map leaves the kind at None.
    if (map.contains(rest_keys::kExpressions)) {
        node.kind = Group;
        node.group.logic = map.value(rest_keys::kLogic).toString();
        const QVariantList expressions = map.value(rest_keys::kExpressions).toList();
        for (const QVariant& expression : expressions)
            node.group.append(fromVariantMap(expression.toMap()));
    } else if (!map.isEmpty()) {
        node.kind = Criterion;
        node.criterion = InventoryQueryCriterion::fromVariantMap(map);
    }
    return node;
}

QVariantMap InventoryQueryNode::toVariantMap() const
{
    if (kind == Criterion)
        return criterion.toVariantMap();
    QVariantList expressions;
    for (const InventoryQueryNode& expression : group.expressions)
        expressions.append(expression.toVariantMap());
    // A node of kind None would also be written in this form, with no expressions, so
    // Query::toVariantMap() asks isEmpty() first.
    return {{rest_keys::kLogic, group.logic}, {rest_keys::kExpressions, expressions}};
}

bool InventoryQueryNode::isEmpty() const
{
    // Looks one level deep: a group whose sole expression is an empty group doesn't count as
    // empty.
    return kind == None || (kind == Group && group.expressions.isEmpty());
}

QList<InventoryQueryCriterion> InventoryQueryNode::criteria() const
{
    if (kind == Criterion)
        return {criterion};
    // For "a and (b or c)" the result is a, b, c: the joining words are lost, while each criterion
    // keeps its own `isNot`. A node of kind None has no expressions and yields an empty list.
    QList<InventoryQueryCriterion> all;
    for (const InventoryQueryNode& expression : group.expressions)
        all += expression.criteria();
    return all;
}

NamedId NamedId::fromVariantMap(const QVariantMap& map)
{
    // An id that is absent or no number becomes 0.
    return {map.value(rest_keys::kId).toUInt(), map.value(rest_keys::kName).toString()};
}

QVariantMap NamedId::toVariantMap() const
{
    QVariantMap map;
    insertText(map, rest_keys::kName, name);
    return map;
}

Query Query::fromVariantMap(const QVariantMap& map)
{
    Query query;
    query.others = map;
    // take() reads an entry and removes it from `others` in one step, so that it isn't kept twice.
    query.mainComponent = query.others.take(rest_keys::kMainComponent).toString();
    query.name = query.others.take(rest_keys::kName).toString();
    const QVariantList columns = query.others.take(rest_keys::kFields).toList();
    for (const QVariant& column : columns)
        query.columns.append(InventoryQueryField::fromVariantMap(column.toMap()));
    query.criteria =
        InventoryQueryNode::fromVariantMap(query.others.take(rest_keys::kCriteria).toMap());
    // Read from `map`, which is still complete; the two entries are removed from `others`
    // afterwards.
    query.sortColumn = querySortColumn(map);
    query.isAscending = querySortAscending(map);
    query.others.remove(kSortColumn);
    query.others.remove(kSortOrder);
    return query;
}

QVariantMap Query::toVariantMap() const
{
    // Starting with the unknown entries lets the known ones below overwrite any of the same key.
    QVariantMap map = others;
    insertText(map, rest_keys::kMainComponent, mainComponent);
    insertText(map, rest_keys::kName, name);
    QVariantList fields;
    for (const InventoryQueryField& column : columns)
        fields.append(column.toVariantMap());
    map.insert(rest_keys::kFields, fields);
    if (!criteria.isEmpty())
        map.insert(rest_keys::kCriteria, criteria.toVariantMap());
    // Without a sort column the order isn't written either, and reads back as ascending.
    if (!sortColumn.isEmpty()) {
        map.insert(kSortColumn, sortColumn);
        map.insert(kSortOrder, isAscending ? kAscending : QLatin1StringView("desc"));
    }
    return map;
}

bool Query::isValid() const
{
    if (mainComponent.isEmpty() || columns.isEmpty())
        return false;
    // A query without criteria passes, since an empty list has no criterion with an empty
    // qualifier.
    const QList<InventoryQueryCriterion> all = criteria.criteria();
    return std::none_of(all.begin(), all.end(), [](const InventoryQueryCriterion& one) {
        const ZTIFieldType type = findPropertyMeta(one.component, one.column).type;
        return isQualifierEmpty(type, one.qualifier, one.operatorKey);
    });
}

QString querySortColumn(const QVariantMap& query)
{
    return query.value(kSortColumn).toString();
}

bool querySortAscending(const QVariantMap& query)
{
    // A missing order means ascending. One that is present must be exactly "asc", so "ASC" counts
    // as descending.
    return !query.contains(kSortOrder) || query.value(kSortOrder).toString() == kAscending;
}

bool isQualifierEmpty(ZTIFieldType type, const QVariant& qualifier, const QString& operatorKey)
{
    const auto isEmpty = [type](const QVariant& value) {
        // For text types whatever converts to an empty text is empty, a map for instance. For the
        // others only null and an empty text are, so the number 0 and false are values to compare
        // with.
        const bool isText = type == ZTIFieldType::String || type == ZTIFieldType::Ip;
        return isText ? value.toString().isEmpty() : isEmptyValue(value);
    };
    if (operatorKey != rest_keys::kIn)
        return isEmpty(qualifier);
    const QVariantList values = qualifier.toList();
    // One empty element is enough: for "in", the list "a", "" counts as empty, just as a list
    // without elements does.
    return values.isEmpty() || std::any_of(values.begin(), values.end(), isEmpty);
}

QueryReturnFieldList queryReturnFields(const Query& query)
{
    QueryReturnFieldList returned;
    for (const InventoryQueryField& column : query.columns) {
        // The wildcard is replaced on the spot by the component's fields, so the result keeps the
        // order of the query's columns but may be longer than their list. Each field brings its
        // own component.
        if (column.column == value_types::kAnyType) {
            const QList<ZTIFieldMeta> fields = findClassMeta(column.component).allFields();
            for (const ZTIFieldMeta& field : fields) {
                if (field.type != ZTIFieldType::Relation)
                    returned.push_back({field.component, field.column, {}});
            }
        } else if (!column.displayName.isEmpty() && !column.component.isEmpty()) {
            // Both names are known, so the registry needn't be asked.
            returned.push_back(column);
        } else {
            // Reached when the display name or the component is empty. Both are then taken from
            // the registry, the display name even if the column has one.
            const ZTIComponentMeta component = findClassMeta(column.component);
            returned.push_back({component.name, column.column,
                                findPropertyMeta(component, column.column).displayName});
        }
    }
    return returned;
}
