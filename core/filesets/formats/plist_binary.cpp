#include "filesets/formats/plist_binary.h"

#include "filesets/formats/plist.h"
#include "runtime/log.h"

#include <QtEndian>

#include <algorithm>

namespace {

constexpr quint64 kTrailerSize = 32;

// An object may be named any number of times, so a few bytes can stand for more than any memory.
// What a list unfolds into is counted, and may be this much.
constexpr quint64 kCostOfValue = 32;
constexpr quint64 kBaseAllowance = 16 * 1024 * 1024;
constexpr quint64 kAllowancePerByte = 16;

// The high half of an object's first byte.
enum ObjectKind : quint8 {
    kSimple = 0x0,
    kInteger = 0x1,
    kData = 0x4,
    kAsciiString = 0x5,
    kUnicodeString = 0x6,
    kUid = 0x8,
    kArray = 0xA,
    kDictionary = 0xD,
};
constexpr quint8 kFalse = 0x08;
constexpr quint8 kTrue = 0x09;
constexpr quint8 kExtendedCount = 0x0F;

struct BinaryPlistTrailer {
    quint64 offsetSize = 0;
    quint64 referenceSize = 0;
    quint64 objectCount = 0;
    quint64 topObject = 0;
    quint64 offsetTable = 0;
};

struct Damaged {
    const char* reason;
};

bool isKnownWidth(quint64 width)
{
    return width == 1 || width == 2 || width == 4;
}

bool isDroppedFromDictionary(const QVariant& value)
{
    if (value.typeId() == QMetaType::QString)
        return value.toString().isEmpty();
    if (value.typeId() == QMetaType::QByteArray)
        return value.toByteArray().isEmpty();
    return !value.isValid();
}

// Some writers leave a key as a line of XML: "<string>key</string>\n".
QString plainKey(const QString& key)
{
    if (!key.startsWith(QLatin1String("<string>")))
        return key;
    return key.mid(8, std::max<qsizetype>(0, key.size() - 18));
}

// Throws Damaged.
class BinaryReader {
public:
    explicit BinaryReader(QByteArrayView bytes)
        : m_bytes(bytes), m_allowance(kBaseAllowance + kAllowancePerByte * size())
    {}

    QVariant readTopObject()
    {
        if (size() < kBinaryPlistMagic.size() + kTrailerSize)
            throw Damaged{"no trailer"};
        // Of the three long numbers only the low halves count.
        const quint64 at = size() - kTrailerSize;
        m_trailer = {number(at + 6, 1), number(at + 7, 1), number(at + 12, 4), number(at + 20, 4),
                     number(at + 28, 4)};
        if (!isKnownWidth(m_trailer.offsetSize) || !isKnownWidth(m_trailer.referenceSize))
            throw Damaged{"offsets or references of an unknown width"};
        require(m_trailer.offsetTable, m_trailer.objectCount, m_trailer.offsetSize);
        spend(kCostOfValue);
        return readObject(m_trailer.topObject, 0);
    }

private:
    // What follows an object's marker: `count` bytes, characters or references from `at` on.
    struct Content {
        quint64 at;
        quint64 count;
    };

    quint64 size() const { return quint64(m_bytes.size()); }

    void require(quint64 at, quint64 count, quint64 width) const
    {
        if (at > size() || count > (size() - at) / width)
            throw Damaged{"something lies beyond the end"};
    }

    void spend(quint64 cost)
    {
        if (cost > m_allowance)
            throw Damaged{"it unfolds into too much"};
        m_allowance -= cost;
    }

    // Big-endian; of more than eight bytes the last eight.
    quint64 number(quint64 at, quint64 width) const
    {
        require(at, 1, width);
        quint64 value = 0;
        for (const char byte : m_bytes.sliced(qsizetype(at), qsizetype(width)))
            value = value << 8 | quint8(byte);
        return value;
    }

    // Checked and paid for before anything is allocated.
    Content content(quint64 markerAt, quint64 width, quint64 costOfEach)
    {
        Content content{markerAt + 1, number(markerAt, 1) & 0x0F};
        if (content.count == kExtendedCount) {
            const quint64 marker = number(content.at, 1);
            if (marker >> 4 != kInteger || (marker & 0x0F) > 3)
                throw Damaged{"a count is no integer"};
            const quint64 countWidth = quint64(1) << (marker & 0x0F);
            content = {content.at + 1 + countWidth, number(content.at + 1, countWidth)};
        }
        require(content.at, content.count, width);
        spend(content.count * costOfEach);
        return content;
    }

    QVariant readObject(quint64 index, int depth)
    {
        if (index >= m_trailer.objectCount)
            throw Damaged{"a reference names no object"};
        const quint64 at =
            number(m_trailer.offsetTable + index * m_trailer.offsetSize, m_trailer.offsetSize);
        const quint64 marker = number(at, 1);
        switch (marker >> 4) {
        case kSimple:
            return marker == kTrue || marker == kFalse ? QVariant(marker == kTrue) : QVariant();
        case kInteger:
        case kUid:
            return readInteger(at + 1, marker & 0x0F);
        case kData: {
            const Content data = content(at, 1, 1);
            return QByteArray(m_bytes.data() + data.at, qsizetype(data.count));
        }
        case kAsciiString: {
            const Content text = content(at, 1, 1);
            return QString::fromUtf8(m_bytes.data() + text.at, qsizetype(text.count));
        }
        case kUnicodeString: {
            const Content units = content(at, 2, 2);
            QString text(qsizetype(units.count), Qt::Uninitialized);
            qFromBigEndian<quint16>(m_bytes.data() + units.at, text.size(), text.data());
            return text;
        }
        case kArray:
            return readArray(at, depth);
        case kDictionary:
            return readDictionary(at, depth);
        default:
            return {};
        }
    }

    QVariant readInteger(quint64 at, quint64 sizeClass) const
    {
        if (sizeClass > 4)
            return {};
        const quint64 value = number(at, quint64(1) << sizeClass);
        switch (sizeClass) {
        case 2:
            return uint(value);
        case 3:
            return qlonglong(value);
        case 4:
            return qulonglong(value);
        default:
            return int(value);
        }
    }

    // This also ends a cycle.
    static void checkDepth(int depth)
    {
        if (depth == kMaxPlistDepth)
            throw Damaged{"it holds itself, or is nested too deeply"};
    }

    QVariant readChild(const Content& references, quint64 position, int depth)
    {
        const quint64 width = m_trailer.referenceSize;
        return readObject(number(references.at + position * width, width), depth + 1);
    }

    QVariantList readArray(quint64 at, int depth)
    {
        checkDepth(depth);
        const Content references = content(at, m_trailer.referenceSize, kCostOfValue);
        QVariantList list;
        list.reserve(qsizetype(references.count));
        for (quint64 i = 0; i < references.count; ++i)
            list.append(readChild(references, i, depth));
        return list;
    }

    // All keys come first, then all values.
    QVariantMap readDictionary(quint64 at, int depth)
    {
        checkDepth(depth);
        const Content references = content(at, 2 * m_trailer.referenceSize, 2 * kCostOfValue);
        QVariantMap map;
        for (quint64 i = 0; i < references.count; ++i) {
            const QString key = plainKey(readChild(references, i, depth).toString());
            const QVariant value = readChild(references, references.count + i, depth);
            if (!isDroppedFromDictionary(value))
                map.insert(key, value);
        }
        return map;
    }

    QByteArrayView m_bytes;
    quint64 m_allowance;
    BinaryPlistTrailer m_trailer;
};

} // namespace

std::optional<QVariantMap> readBinaryPlist(QByteArrayView bytes)
{
    try {
        const QVariant top = BinaryReader(bytes).readTopObject();
        if (top.typeId() == QMetaType::QVariantMap)
            return top.toMap();
    } catch (const Damaged& damage) {
        logMessage(kLogDebug, "A binary property list can't be read: %1", damage.reason);
    }
    return std::nullopt;
}
