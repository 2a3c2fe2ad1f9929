/*
 * Converts between Qt variants and JSON text, including the bare texts, numbers and truth values
 * that QJsonDocument doesn't take as documents. Bare values make a detour through a list of one
 * entry, in both directions. toRestVariant walks a tree of lists and maps to clean it before
 * toJsonBody writes it, as InventoryClient does with its records.
 */
#include "rest/json.h"

#include <QJsonArray>
#include <QJsonDocument>

QByteArray toJsonBody(const QVariant& value)
{
    switch (value.typeId()) {
    case QMetaType::UnknownType:
        return {};
    case QMetaType::QByteArray:
    case QMetaType::Bool:
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::LongLong:
    case QMetaType::ULongLong:
    case QMetaType::Short:
    case QMetaType::UShort:
    case QMetaType::Double:
    case QMetaType::Float:
        return value.toByteArray();
    case QMetaType::QString: {
        // Qt writes documents only: take the text out of a list of one.
        const QJsonArray list{value.toString()};
        // For the text ab the document is ["ab"]. chopped(1) drops the closing bracket and mid(1)
        // the opening one, which leaves "ab" with its quotes and with any escapes Qt has written.
        return QJsonDocument(list).toJson(QJsonDocument::Compact).chopped(1).mid(1);
    }
    default:
        return QJsonDocument::fromVariant(value).toJson(QJsonDocument::Compact);
    }
}

QByteArray toJsonBytes(const QJsonObject& object)
{
    return QJsonDocument(object).toJson(QJsonDocument::Compact);
}

QVariant variantFromJson(const QByteArray& bytes)
{
    const QJsonDocument document = QJsonDocument::fromJson(bytes);
    if (!document.isNull())
        return document.toVariant();
    const QByteArray value = bytes.trimmed();
    const bool isBareValue = value.startsWith('"') || value.startsWith('-') || value == "true" ||
                             value == "false" ||
                             (!value.isEmpty() && value[0] >= '0' && value[0] <= '9');
    if (!isBareValue)
        return {};
    // The text 12 becomes [12] and yields 12. The text 1,2 also passes the test above but becomes
    // a list of two, and 12x can't be parsed and gives an empty list; both end as an invalid
    // variant.
    const QJsonArray list = QJsonDocument::fromJson('[' + value + ']').array();
    return list.size() == 1 ? list.first().toVariant() : QVariant();
}

QJsonObject jsonObjectFromBytes(const QByteArray& bytes)
{
    return QJsonDocument::fromJson(bytes).object();
}

QVariant toRestVariant(const QVariant& value)
{
    switch (value.typeId()) {
    case QMetaType::QString:
        return value.toString().remove(QChar::Null);
    case QMetaType::QStringList:
    case QMetaType::QVariantList: {
        // A string list comes back as a QVariantList too.
        QVariantList list = value.toList();
        for (QVariant& entry : list)
            entry = toRestVariant(entry);
        return list;
    }
    case QMetaType::QVariantMap: {
        const QVariantMap map = value.toMap();
        QVariantMap result;
        bool changed = false;
        for (auto entry = map.begin(); entry != map.end(); ++entry) {
            const QString key = QString(entry.key()).remove(QChar::Null);
            // Keys that differ only in NUL characters fall together here, and the later one in the
            // map's order wins.
            result[key] = toRestVariant(entry.value());
            // Removing a NUL shortens the key, so the lengths differ exactly when it contained
            // one.
            changed |= key.size() != entry.key().size() ||
                       (entry.value().typeId() == QMetaType::QString &&
                        entry.value().toString().contains(QChar::Null));
        }
        if (changed)
            result.remove(QStringLiteral("unique_hash"));
        return result;
    }
    default:
        return value;
    }
}

quint64 userIdOf(const QJsonObject& owner)
{
    const QJsonValue id = owner.value(QLatin1String("user_id"));
    // true would convert to 1 and pass for the user with that id, so truth values are sorted out
    // first. The number 42 and the text "42" both give 42; a missing id or other text gives 0.
    return id.isBool() ? 0 : id.toVariant().toULongLong();
}
