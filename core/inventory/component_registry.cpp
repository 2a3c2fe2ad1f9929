#include "inventory/component_registry.h"

#include <QHash>
#include <QMutex>
#include <QSet>

#include <memory>

namespace {

using Components = QHash<QString, ZTIComponentMeta>;

// Readers keep the whole table that they began with while a new one takes its place.
std::shared_ptr<const Components> components()
{
    static QMutex mutex;
    static std::shared_ptr<const Components> current = std::make_shared<Components>();
    QMutexLocker lock(&mutex);
    return current;
}

ZTIFieldMeta findField(const Components& registry, ZTIComponentMeta component,
                       const QString& column)
{
    QSet<QString> visited; // the service could describe a circle
    while (!component.name.isEmpty() && !visited.contains(component.name)) {
        for (const ZTIFieldMeta& field : std::as_const(component.fields)) {
            if (field.column == column)
                return field;
        }
        visited.insert(component.name);
        component = registry.value(component.baseComponent);
    }
    return {};
}

} // namespace

ZTIComponentMeta findClassMeta(const QString& componentName)
{
    return components()->value(componentName);
}

ZTIFieldMeta findPropertyMeta(const ZTIComponentMeta& component, const QString& column)
{
    return findField(*components(), component, column);
}

ZTIFieldMeta findPropertyMeta(const QString& componentName, const QString& column)
{
    const auto registry = components();
    return findField(*registry, registry->value(componentName), column);
}
