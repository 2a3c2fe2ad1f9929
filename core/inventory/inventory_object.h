// The base of every inventory object: a client, an application, a licence, a network interface.
//
// An object is the JSON object of the inventory service, kept as it came in one map. The classes
// that derive from it ("inventory/ZTIClient.h" and so on, generated from model/*.model) add no
// data, only typed names for their keys. Copying an object shares its map until one of the copies
// is written.
//
// Reading never fails: an absent key, a null and a value that doesn't convert read as the empty
// value of the type. One object may be read by many threads, but not while one of them writes it.
#pragma once

#include <QDateTime>
#include <QVariant>

#include <vector>

struct ZTIComponentMeta;
struct ZTIFieldMeta;

class ZTIBaseClass {
public:
    ZTIBaseClass() = default;
    explicit ZTIBaseClass(const QVariantMap& properties) : m_properties(properties) {}
    ZTIBaseClass(const ZTIBaseClass&) = default;
    ZTIBaseClass(ZTIBaseClass&&) = default;
    ZTIBaseClass& operator=(const ZTIBaseClass&) = default;
    ZTIBaseClass& operator=(ZTIBaseClass&&) = default;
    virtual ~ZTIBaseClass();

    void assign(const QVariantMap& properties) { m_properties = properties; }
    const QVariantMap& properties() const { return m_properties; }
    bool isEmpty() const { return m_properties.isEmpty(); }

    // A key that is there with a null value counts as contained.
    bool contains(const QString& key) const;
    QVariant value(const QString& key) const;
    QVariant valueOr(const QString& key, const QVariant& fallback) const;
    void setValue(const QString& key, const QVariant& value);

    // Stores a digest of the values of `keys`, in that order, under "unique_hash".
    void uniqueHash(const QStringList& keys);

protected:
    // What the generated accessors are made of. `read` exists for the types of the model's kinds.
    template <typename Value>
    Value read(const QString& key) const;

    template <typename Object>
    Object readObject(const QString& key) const
    {
        return Object(value(key).toMap());
    }

    template <typename Object>
    std::vector<Object> readObjects(const QString& key) const
    {
        const QVariantList elements = read<QVariantList>(key);
        std::vector<Object> objects;
        objects.reserve(elements.size());
        for (const QVariant& element : elements)
            objects.emplace_back(element.toMap());
        return objects;
    }

    bool isPresent(const QString& key) const;

    // The stored form of a value. A null text and an invalid date are stored as null: a variant
    // that holds one isn't null itself and would pass for a present value.
    static QVariant stored(const QString& text);
    static QVariant stored(const QDateTime& time); // UTC, to the second
    static QVariant stored(QDate date);
    static QVariant stored(bool value) { return value; }
    static QVariant stored(qint64 value) { return value; }
    static QVariant stored(double value) { return value; }
    static QVariant stored(const QVariantMap& map) { return map; }
    static QVariant stored(const QVariantList& list) { return list; }
    static QVariant stored(const ZTIBaseClass& object) { return object.properties(); }

    template <typename Object>
    static QVariant stored(const std::vector<Object>& objects)
    {
        QVariantList elements;
        elements.reserve(objects.size());
        for (const Object& object : objects)
            elements.append(object.properties());
        return elements;
    }

private:
    QVariantMap m_properties;
};
