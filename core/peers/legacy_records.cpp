#include "peers/legacy_records.h"

#include <QtEndian>

namespace {

constexpr quint32 magic(const char (&text)[5])
{
    quint32 word = 0;
    for (int i = 0; i < 4; ++i)
        word = word << 8 | quint8(text[i]);
    return word;
}

constexpr quint32 kRecordMagic = magic("ZTrD");
constexpr quint32 kRenumberedMarker = magic("ZTrN");
constexpr size_t kKindWord = 4;
constexpr size_t kMarkerWord = 5;
constexpr size_t kBytesWord = 5; // four single bytes in the ten-word record, never swapped

void swapWords(std::span<quint32> record)
{
    for (size_t i = 0; i < record.size(); ++i) {
        if (record.size() != std::tuple_size_v<TenWordRecord> || i != kBytesWord)
            record[i] = qbswap(record[i]);
    }
}

void fromNetworkOrder(std::span<quint32> record)
{
    if (record[0] == kRecordMagic || qbswap(record[0]) != kRecordMagic)
        return;
    swapWords(record);
}

void readWords(QDataStream& stream, std::span<quint32> record)
{
    for (quint32& word : record)
        stream >> word;
}

} // namespace

void recordFromNetworkOrder(TenWordRecord& record)
{
    fromNetworkOrder(record);
}
void recordFromNetworkOrder(EightWordRecord& record)
{
    fromNetworkOrder(record);
}
void recordToNetworkOrder(TenWordRecord& record)
{
    swapWords(record);
}
void recordToNetworkOrder(EightWordRecord& record)
{
    swapWords(record);
}
void readRecord(QDataStream& stream, TenWordRecord& record)
{
    readWords(stream, record);
}
void readRecord(QDataStream& stream, EightWordRecord& record)
{
    readWords(stream, record);
}

void migrateRecordKind(std::span<quint32> record)
{
    if (record[kMarkerWord] == kRenumberedMarker)
        return;
    switch (record[kKindWord]) {
    case 11:
        record[kKindWord] = 1;
        break;
    case 22:
        record[kKindWord] = 4;
        break;
    case 33:
        record[kKindWord] = 3;
        break;
    case 44:
        record[kKindWord] = 7;
        break;
    case 55:
        record[kKindWord] = 2;
        break;
    }
}
