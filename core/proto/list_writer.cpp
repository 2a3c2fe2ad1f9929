#include "proto/list_writer.h"

#include <google/protobuf/message_lite.h>

namespace {

// Room that is never touched costs nothing, while each move of a growing array touches all of it
// anew, which is dearer than making the bytes.
constexpr qsizetype kShortList = 256 << 10;
constexpr qsizetype kRoomOfLongList = 32 << 20;

} // namespace

void ListWriter::append(const google::protobuf::MessageLite& part)
{
    const qsizetype start = m_bytes.size();
    const qsizetype end = start + qsizetype(part.ByteSizeLong());
    if (end > m_bytes.capacity())
        m_bytes.reserve(std::max(2 * end, end > kShortList ? kRoomOfLongList : 0));
    m_bytes.resize(end);
    part.SerializeWithCachedSizesToArray(reinterpret_cast<uint8_t*>(m_bytes.data() + start));
}
