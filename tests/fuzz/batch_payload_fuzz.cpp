// Any bytes as the folders and files that a console sends: what is read from them can be written
// and read again as it is, and its descriptors can be taken for access-control lists.

#include "filesets/store/container.h"

#include <QBuffer>

#include <cstdint>
#include <cstdlib>

namespace {

QByteArray written(const ContainerRecords& records)
{
    QBuffer bytes;
    if (!bytes.open(QIODevice::WriteOnly) || !writeFilesetContainer(bytes, {}, {}, records))
        abort();
    return bytes.data();
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const auto records =
        readBatchPayload(QByteArray::fromRawData(reinterpret_cast<const char*>(data), size));
    if (!records)
        return 0;
    for (const DB_Folder& folder : records->folders)
        aclToByteArray(fileAttributesFromBytes(folder.sd));
    const QByteArray bytes = written(*records);
    const auto again = readBatchPayload(bytes);
    if (!again || written(*again) != bytes)
        abort();
    return 0;
}
