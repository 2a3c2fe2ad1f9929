// A data stream of Qt 4.0: one byte, then a rule, which is the name of its class and its body.
//
//     LogicalRule     32 bits: how many children; the children; 32 bits: the operator
//     ExpressionRule  16 bits each: field and data type; the value as a variant; 32 bits: the
//     operator

#include "runtime/log.h"
#include "smartgroups/rules/definition_readers.h"

#include <QDataStream>
#include <QtEndian>

namespace {

// Bounds the recursion and so the use of the stack. Rules and values are counted apart: a value
// starts at 1 again, however deep its rule is. Level 100 is still read, level 101 refuses the
// definition.
constexpr int kMaxLevels = 100;

// As that version numbers the types of variants.
enum StoredType : quint32 {
    kLastSimpleType = 7, // nothing, truth values, numbers, a character
    kMap = 8,
    kList = 9,
    kText = 10,
    kTextList = 11,
    kBytes = 12,
    kDate = 14,
    kDateTime = 16,
    kLong = 129,
    kFloat = 135,
};

// Values that Qt may read in one go. Maps and lists are left to `readValue`; the numbers that
// neither knows, such as 13 or 17 to 128, make it refuse the definition.
bool isPlainType(quint32 type)
{
    return type <= kLastSimpleType || type == kText || type == kBytes ||
           (type >= kDate && type <= kDateTime) || (type >= kLong && type <= kFloat);
}

// Keeps the number as text even when there is no row, so that the log can name what was unknown.
template <typename Row>
Named<Row> named(int number)
{
    return {Row::forType(number), QString::number(number)};
}

// Reads one definition in a single pass. The methods share the position in the stream and its
// status, and the status keeps its first error. A null rule without a refusal loses that rule; a
// refusal loses the whole definition.
class LegacyReader {
public:
    explicit LegacyReader(const QByteArray& definition) : m_stream(definition)
    {
        // Has to come before the first read: later versions store a further flag after the type
        // number of a variant, which would shift all that follows.
        m_stream.setVersion(QDataStream::Qt_4_0);
        m_stream.skipRawData(1);
    }

    RulePtr readDefinition()
    {
        const RulePtr root = readRule(1);
        // Reported here once, as `endsEarly` stays silent about a refusal while the rules around
        // it are given up.
        if (m_refusal.isEmpty())
            return root;
        logMessage(kLogFatal, "[%1] The smart group definition is refused: %2.", "deserialize",
                   m_refusal);
        return nullptr;
    }

private:
    // What comes back after a failure has no meaning, so callers test `isBroken` before they use
    // what they have read.
    template <typename Value>
    Value read()
    {
        Value value{};
        m_stream >> value;
        return value;
    }

    bool isBroken() const { return m_stream.status() != QDataStream::Ok; }
    bool isOver() const { return isBroken() || m_stream.atEnd(); }

    // Nothing that follows can be trusted.
    void refuse(const QString& reason)
    {
        m_refusal = reason;
        m_stream.setStatus(QDataStream::ReadCorruptData);
    }

    bool isTooDeep(int level)
    {
        if (level > kMaxLevels)
            refuse(fillText("it has more than %1 levels", kMaxLevels));
        return level > kMaxLevels;
    }

    // Returns null in any case, for the caller to pass on.
    RulePtr endsEarly(const char* reader) const
    {
        if (m_refusal.isEmpty())
            logMessage(kLogFatal,
                       "[%1] End of stream reached before the rule could be constructed.", reader);
        return nullptr;
    }

    RulePtr readRule(int level)
    {
        if (isTooDeep(level))
            return nullptr;
        const auto className = read<QString>();
        if (className == QLatin1String("LogicalRule"))
            return deserializeLogicalRule(level);
        if (className == QLatin1String("ExpressionRule"))
            return deserializeExpressionRule();
        return nullptr;
    }

    RulePtr deserializeLogicalRule(int level)
    {
        const auto rule = std::make_shared<LogicalRule>();
        // The count comes from the data and may be far too high. If it says 5 and the bytes end
        // after two children, the loop stops, reading the operator fails and the rule is given up.
        for (auto left = read<quint32>(); left > 0 && !isOver(); --left) {
            const RulePtr child = readRule(level + 1);
            // Once set, the mark stays, though later children are read and kept.
            rule->isIncomplete |= !child;
            if (child)
                rule->appendChild(child);
            else if (m_refusal.isEmpty())
                logMessage(kLogWarn,
                           "[%1] Failed to construct a child rule from binary. The corresponding "
                           "LogicalRule will be incomplete.",
                           __func__);
        }
        // The operator follows the children, so an unknown one costs the rule all that was read
        // for it.
        const auto logic = named<LogicalOperator>(read<qint32>());
        if (isBroken())
            return endsEarly(__func__);
        if (!logic.row) {
            logMessage(kLogFatal, "[%1] Unknown logical operator type: %2. Invalid logical rule.",
                       __func__, logic.as);
            return nullptr;
        }
        rule->setOperator(logic.row->type);
        return rule;
    }

    // All four parts are read before any is judged. An expression with an unknown field is then
    // dropped with the stream already behind it, and the next child can be read.
    RulePtr deserializeExpressionRule()
    {
        const auto field = named<ExpressionField>(read<qint16>());
        const auto dataType = named<ExpressionDataType>(read<qint16>());
        const QVariant value = readValue(1);
        const auto comparison = named<ExpressionOperator>(read<qint32>());
        if (isBroken())
            return endsEarly(__func__);
        const auto rule = makeStoredRule(field, dataType, comparison, "type");
        if (rule)
            rule->setValue(value);
        return rule;
    }

    // Qt's own reader would reserve whatever a list announces, and nest without end.
    QVariant readValue(int level)
    {
        // Peeking leaves the type number in place, since Qt's reader expects to find it. The
        // stream is big-endian: the bytes 0, 0, 0, 10 announce a text.
        const QByteArray head = m_stream.device()->peek(sizeof(quint32));
        if (isBroken() || isTooDeep(level))
            return {};
        // With fewer than four bytes left, Qt's reader is called so that it fails and sets the
        // status.
        if (head.size() < qsizetype(sizeof(quint32)) ||
            isPlainType(qFromBigEndian<quint32>(head.constData())))
            return read<QVariant>();

        const auto type = read<quint32>();
        if (type != kMap && type != kList && type != kTextList) {
            refuse(fillText("a value has the unknown type %1", type));
            return {};
        }
        QVariantMap map;
        QVariantList list;
        QStringList texts;
        // Memory grows with the elements actually read, not with the announced count, as the first
        // failed read ends the loop.
        for (auto left = read<quint32>(); left > 0 && !isBroken(); --left) {
            if (type == kList) {
                list.append(readValue(level + 1));
            } else if (type == kTextList) {
                texts.append(read<QString>());
            } else {
                // The key needs a statement of its own: the order in which arguments are evaluated
                // isn't fixed, and it precedes its value in the stream. Of two equal keys the
                // later one wins.
                const auto key = read<QString>();
                map.insert(key, readValue(level + 1));
            }
        }
        return type == kMap ? QVariant(map) : type == kList ? QVariant(list) : QVariant(texts);
    }

    QDataStream m_stream;
    QString m_refusal; // of the whole definition
};

} // namespace

RulePtr readLegacyDefinition(const QByteArray& definition)
{
    return LegacyReader(definition).readDefinition();
}
