/*
 * Writes the wire tag and varint length that precede a length-delimited field: field 1 with 300
 * bytes gives 0A AC 02.
 */
#include "proto/field_head.h"

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/wire_format_lite.h>

QByteArray fieldHead(int field, quint64 length)
{
    using google::protobuf::internal::WireFormatLite;
    // A tag takes at most 5 bytes and a length at most 10.
    quint8 bytes[20];
    quint8* end =
        WireFormatLite::WriteTagToArray(field, WireFormatLite::WIRETYPE_LENGTH_DELIMITED, bytes);
    end = google::protobuf::io::CodedOutputStream::WriteVarint64ToArray(length, end);
    return {reinterpret_cast<const char*>(bytes), end - bytes};
}
