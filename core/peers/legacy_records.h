// Two fixed-size records of old data files: 32-bit words, the first of which holds a magic.
#pragma once

#include <QDataStream>

#include <array>
#include <span>

using TenWordRecord = std::array<quint32, 10>;
using EightWordRecord = std::array<quint32, 8>;

// Does nothing to a record that is in host order already, or that isn't one.
void recordFromNetworkOrder(TenWordRecord& record);
void recordFromNetworkOrder(EightWordRecord& record);
void recordToNetworkOrder(TenWordRecord& record);
void recordToNetworkOrder(EightWordRecord& record);

void readRecord(QDataStream& stream, TenWordRecord& record);
void readRecord(QDataStream& stream, EightWordRecord& record);

// Renumbers the kind in a record that was written before kinds were renumbered. Needs six words.
void migrateRecordKind(std::span<quint32> record);
