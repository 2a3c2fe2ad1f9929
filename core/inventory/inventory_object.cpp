/*
 * Keeps an inventory object's values in one map and converts them on the way in and out. Typed
 * values get their stored form from stored() and enter through setValue(); read() leaves it to
 * QVariant to convert them back. Dates are therefore texts in the map, parsed again at each
 * reading.
 */
#include "inventory/inventory_object.h"

#include <QCryptographicHash>

ZTIBaseClass::~ZTIBaseClass() = default;

bool ZTIBaseClass::contains(const QString& key) const
{
    return m_properties.contains(key);
}

QVariant ZTIBaseClass::value(const QString& key) const
{
    return m_properties.value(key);
}

QVariant ZTIBaseClass::valueOr(const QString& key, const QVariant& fallback) const
{
    // The fallback is for an absent key alone: a key stored with null yields that null.
    return m_properties.value(key, fallback);
}

void ZTIBaseClass::setValue(const QString& key, const QVariant& value)
{
    m_properties.insert(key, value);
}

void ZTIBaseClass::uniqueHash(const QStringList& keys)
{
    QCryptographicHash digest(QCryptographicHash::Md5);
    for (const QString& key : keys) {
        // Keeps neighbouring values apart: "ab", "c" is digested as "|ab|c" and "a", "bc" as
        // "|a|bc". An absent key still adds its bar.
        digest.addData("|");
        digest.addData(value(key).toString().toUtf8());
    }
    m_properties.insert(QStringLiteral("unique_hash"), "2-" + digest.result().toHex());
}

QVariant ZTIBaseClass::stored(const QString& text)
{
    return text.isNull() ? QVariant() : QVariant(text);
}

QVariant ZTIBaseClass::stored(const QDateTime& time)
{
    // 14:30 at UTC+2 becomes a text ending in "T12:30:00Z".
    return time.isValid() ? QVariant(time.toUTC().toString(Qt::ISODate)) : QVariant();
}

QVariant ZTIBaseClass::stored(QDate date)
{
    return date.isValid() ? QVariant(date.toString(Qt::ISODate)) : QVariant();
}

bool ZTIBaseClass::isPresent(const QString& key) const
{
    return !value(key).isNull();
}

template <typename Value>
Value ZTIBaseClass::read(const QString& key) const
{
    return value(key).value<Value>();
}

// The template's body is in this file, so a type that isn't listed here fails to link elsewhere.
template QString ZTIBaseClass::read(const QString&) const;
template bool ZTIBaseClass::read(const QString&) const;
template int ZTIBaseClass::read(const QString&) const;
template qint64 ZTIBaseClass::read(const QString&) const;
template double ZTIBaseClass::read(const QString&) const;
template QDateTime ZTIBaseClass::read(const QString&) const;
template QDate ZTIBaseClass::read(const QString&) const;
template QVariantMap ZTIBaseClass::read(const QString&) const;
template QVariantList ZTIBaseClass::read(const QString&) const;
