/*
 * Walks the wire format of a message without building it, and adds up what a parser would
 * allocate. weighMessage() makes one Scales for each run; weigh() reads one level of fields and
 * calls itself for known submessages, while all levels add to the same MessageWeight and share one
 * limit of elements. Descriptors tell known fields from unknown ones, and prototypes tell the size
 * of an empty message. Malformed bytes end the count of their own level, and the level above goes
 * on behind them.
 */
#include "proto/message_weight.h"

#include <google/protobuf/descriptor.h>
#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/message.h>
#include <google/protobuf/wire_format.h>

#include <limits>
#include <unordered_map>

using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using google::protobuf::internal::WireFormat;
using google::protobuf::internal::WireFormatLite;
using google::protobuf::io::CodedInputStream;

namespace {

// The library refuses deeper ones.
constexpr int kDeepest = 100;
// What a growing list allocates for a value of each kind, with the old half of it.
constexpr qint64 kPerUnknownField = 48;
// Charged for repeated texts too, on top of kPerText.
constexpr qint64 kPerNumber = 16;
constexpr qint64 kPerText = 64;

class Scales {
public:
    explicit Scales(qint64 mostElements) : m_mostElements(mostElements) {}

    struct Type {
        explicit Type(const Message& prototype)
            : prototype(prototype),
              memory(qint64(prototype.SpaceUsedLong()) + 2 * qint64{sizeof(void*)})
        {}
        // Not owned: generated prototypes last as long as the process, and the outermost one is
        // the caller's.
        const Message& prototype;
        const qint64 memory; // of an empty one, with its place in a list
    };

    // False when enough has been counted.
    bool weigh(const Type& type, const quint8* data, int size, int depth)
    {
        // Charged before a byte is read, as an empty submessage costs its object all the same.
        m_weight.memory += type.memory;
        CodedInputStream stream(data, size);
        int groups = 0; // within one, which nobody here knows, every field is unknown
        while (const quint32 tag = stream.ReadTag()) {
            const auto wireType = WireFormatLite::GetTagWireType(tag);
            const FieldDescriptor* field = nullptr;
            if (groups == 0)
                field = findField(type.prototype, WireFormatLite::GetTagFieldNumber(tag));
            if (field && !canTravelAs(*field, wireType))
                field = nullptr;
            uint64_t number = 0;
            quint32 length = 0;
            switch (wireType) {
            case WireFormatLite::WIRETYPE_VARINT:
                // True although the bytes are broken: false means that the limit is passed, and
                // would end the count on all levels.
                if (!stream.ReadVarint64(&number))
                    return true;
                // An enum value without a name goes on as an unknown field, and so counts as an
                // element even if the field is singular.
                if (field && !canHold(*field, int(number)))
                    field = nullptr;
                break;
            case WireFormatLite::WIRETYPE_FIXED32:
            case WireFormatLite::WIRETYPE_FIXED64:
                if (!stream.Skip(wireType == WireFormatLite::WIRETYPE_FIXED32 ? 4 : 8))
                    return true;
                break;
            case WireFormatLite::WIRETYPE_LENGTH_DELIMITED:
                if (!stream.ReadVarint32(&length))
                    return true;
                break;
            case WireFormatLite::WIRETYPE_START_GROUP:
                ++groups;
                break;
            case WireFormatLite::WIRETYPE_END_GROUP:
                // The group was counted at its start, so its end adds nothing. A stray end leaves
                // the count at 0.
                groups = std::max(groups - 1, 0);
                continue;
            }
            const bool isMessage = field && field->cpp_type() == FieldDescriptor::CPPTYPE_MESSAGE;
            // Singular numbers and texts have their place in the message object already, so they
            // are no elements.
            if (!field || field->is_repeated() || isMessage) {
                m_weight.entries += depth == 0;
                // The element that passes the limit is still counted: `elements` then ends at
                // mostElements + 1, by which the caller can tell.
                if (++m_weight.elements > m_mostElements)
                    return false;
            }
            if (!field)
                m_weight.memory += kPerUnknownField;
            else if (field->is_repeated() && !isMessage)
                m_weight.memory += kPerNumber;
            if (wireType != WireFormatLite::WIRETYPE_LENGTH_DELIMITED)
                continue;

            const int position = stream.CurrentPosition();
            // Compared without a sign, as a length above the largest int would turn negative in a
            // cast and pass.
            if (length > quint32(size - position))
                return true;
            // A submessage beyond the depth limit counts as an element, but its content is passed
            // over.
            if (isMessage && depth < kDeepest &&
                !weigh(typeOf(*field), data + position, int(length), depth + 1))
                return false;
            // Ten bytes of a repeated text come to 16 + 64 + 10 = 90, ten bytes of packed numbers
            // to 16 + 64 + 160 = 240, and ten of an unknown field to 48 + 64 + 10 = 122.
            if (!isMessage) // packed numbers take up to eight times their bytes
                m_weight.memory += kPerText + (isNumber(field) ? 16 : 1) * qint64{length};
            // The submessage was read through a stream of its own, so this one still stands at its
            // first byte.
            stream.Skip(int(length));
        }
        return true;
    }

    const MessageWeight& weight() const { return m_weight; }

private:
    static bool isNumber(const FieldDescriptor* field)
    {
        return field && field->cpp_type() != FieldDescriptor::CPPTYPE_STRING;
    }

    // What a known field can't take is kept as an unknown one.
    static bool canTravelAs(const FieldDescriptor& field, WireFormatLite::WireType wireType)
    {
        // A repeated number may come packed or one by one, whichever way the schema declares it.
        return wireType == WireFormat::WireTypeForFieldType(field.type()) ||
               (field.is_packable() && wireType == WireFormatLite::WIRETYPE_LENGTH_DELIMITED);
    }
    static bool canHold(const FieldDescriptor& field, int number)
    {
        return field.type() != FieldDescriptor::TYPE_ENUM ||
               field.enum_type()->FindValueByNumber(number);
    }

    static const FieldDescriptor* findField(const Message& type, int number)
    {
        const FieldDescriptor* const field = type.GetDescriptor()->FindFieldByNumber(number);
        return field ? field : type.GetReflection()->FindKnownExtensionByNumber(number);
    }

    // Looked up once: that takes longer than to parse an empty message.
    const Type& typeOf(const FieldDescriptor& field)
    {
        // weigh() holds a reference to its Type while deeper levels add others. That works because
        // an unordered_map never moves its elements, even when it rehashes.
        const auto known = m_types.find(&field);
        if (known != m_types.end())
            return known->second;
        auto* const factory = google::protobuf::MessageFactory::generated_factory();
        return m_types.try_emplace(&field, *factory->GetPrototype(field.message_type()))
            .first->second;
    }

    std::unordered_map<const FieldDescriptor*, Type> m_types;
    const qint64 m_mostElements;
    MessageWeight m_weight;
};

} // namespace

MessageWeight weighMessage(const Message& type, const QByteArray& bytes, qint64 mostElements)
{
    Scales scales(mostElements);
    // Longer input keeps a weight of zero; readProtobufFromRawData() refuses to parse it anyway.
    if (bytes.size() <= std::numeric_limits<int>::max())
        scales.weigh(Scales::Type(type), reinterpret_cast<const quint8*>(bytes.constData()),
                     int(bytes.size()), 0);
    return scales.weight();
}
