// A fileset container describes one revision, without the contents of its files:
//
//     header · properties (an XML property list) · all file records · all folder records
//
// A record is a fixed part, its name in UTF-16, and its access-control list. All is big-endian.
// Devices download containers, and a console sends the files that it adds in the same form.
//
// The three structures are the fixed parts byte for byte: copy one from or to its bytes, and call
// swapByteOrder to turn file order into host order or back. The tags are given in host order.
#pragma once

#include "admindb/content/content_records.h"

#include <optional>
#include <vector>

class QIODevice;

constexpr quint32 kContainerHeaderTag = 0x5A54756D; // "ZTum"
constexpr quint32 kContainerRecordTag = 0x5A546673; // "ZTfs"
constexpr quint32 kContainerFormatVersion = 1;

#pragma pack(push, 4)

struct FilesetContainerHeader {
    quint32 startTag = 0;
    quint32 formatVersion = 0;
    quint32 platform = 0; // of the builder
    quint32 revisionId = 0xFFFFFFFF;
    quint32 revisionVersion = 0xFFFFFFFF;
    quint32 platformAgain = 0;
    quint32 fileCount = 0;
    quint32 folderCount = 0;
    quint32 firstFileOffset = 0;
    quint32 reserved = 0;
    quint32 reservedAsStored = 0; // its bytes are never swapped
    quint32 propertiesLength = 0;
    quint32 filesetId = 0xFFFFFFFF;
    quint32 isDefault = 0;
    quint32 endTag = 0;

    void swapByteOrder();
};

struct FilesetContainerUnixBlock {
    quint32 owner = 0;
    quint32 group = 0;
    quint32 mode = 0;
    quint32 reserved = 0;
};

struct FilesetContainerFileRecord {
    quint32 startTag = 0;
    quint32 recordLength = 0; // with name and descriptor
    quint32 id = 0;
    quint32 parentId = 0;
    quint32 creationDate = 0;
    quint32 modificationDate = 0;
    quint64 dataForkSize = 0;
    quint64 resourceForkSize = 0;
    quint32 macFileType = 0;
    quint32 macCreator = 0;
    quint32 dataForkCrc = 0;
    quint32 resourceForkCrc = 0;
    FilesetContainerUnixBlock access;
    quint32 flags = 0;
    quint32 productBits = 0;
    quint32 reserved1 = 0;
    quint32 descriptorLength = 0;
    quint32 reserved2[5] = {};
    quint32 endTag = 0;
    quint32 nameLength = 0; // in bytes

    void swapByteOrder();
};

struct FilesetContainerFolderRecord {
    quint32 startTag = 0;
    quint32 recordLength = 0;
    quint32 id = 0;
    quint32 parentId = 0;
    quint32 creationDate = 0;
    quint32 modificationDate = 0;
    FilesetContainerUnixBlock access;
    quint32 flags = 0;
    quint32 reserved1[2] = {};
    quint32 descriptorLength = 0;
    quint32 reserved2[5] = {};
    quint32 endTag = 0;
    quint32 nameLength = 0;

    void swapByteOrder();
};

#pragma pack(pop)

static_assert(sizeof(FilesetContainerHeader) == 60);
static_assert(sizeof(FilesetContainerFileRecord) == 116);
static_assert(sizeof(FilesetContainerFolderRecord) == 84);

// The records of a container. They hold no comments, and no revision of their own.
struct ContainerRecords {
    std::vector<DB_File> files;
    std::vector<DB_Folder> folders; // in any order
};

// Takes one record after another, so that a large revision is never in memory as a whole. The
// device must be able to seek. Of `header` the revision, its version, the fileset and the default
// flag are taken; the rest is worked out.
class FilesetContainerWriter {
public:
    FilesetContainerWriter(QIODevice& device, const FilesetContainerHeader& header,
                           const QByteArray& properties);

    void add(const DB_File& file);
    void add(const DB_Folder& folder); // after all files
    // False when the device hasn't taken all of it.
    [[nodiscard]] bool finish();

private:
    template <typename Record, typename Row>
    void addRecord(const Row& row);
    void writePending();

    QIODevice& m_device;
    const qint64 m_start;
    FilesetContainerHeader m_header;
    QByteArray m_pending;
    bool m_hasFailed = false;
};

// The same for records that are there already.
[[nodiscard]] bool writeFilesetContainer(QIODevice& device, FilesetContainerHeader header,
                                         const QByteArray& properties,
                                         const ContainerRecords& records);

// Whether the bytes begin with a whole header that has both its tags.
bool hasContainerHeader(const QByteArray& bytes);
// The records that a console sends to be created. Nothing when the header is wrong, when something
// doesn't fit into its record or into the bytes, or when a name is no UTF-16 of up to 2048 bytes.
std::optional<ContainerRecords> readBatchPayload(const QByteArray& bytes);
