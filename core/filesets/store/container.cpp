/*
 * Turns database rows into the bytes of a container and takes rows back out of such bytes. Both
 * directions share linkFields, which pairs the fields of record and row, and swapByteOrder, which
 * is its own inverse. The writer gathers output in m_pending and passes it on in large pieces; the
 * header goes out twice, since its counts are known only after the last add. Reading checks the
 * header, then takes files and folders in turn off the start of what is left.
 */
#include "filesets/store/container.h"

#include "runtime/names/platforms.h"
#include "runtime/text/text_forms.h"

#include <QIODevice>
#include <QtEndian>

#include <cstring>

namespace {

constexpr quint32 kMaxNameLength = 2048;
constexpr qsizetype kWriteSize = 256 * 1024;

// Swaps whole 32-bit words in place, so alone it suits only a part made of such words. The header
// and the file record have fields that it would spoil, and save them around the call.
template <typename Part>
void swapWords(Part& part)
{
    qToBigEndian<quint32>(&part, sizeof part / sizeof(quint32), &part);
}

// Which field of a record stands for which of a row: `link(recordField, rowField)` for each.
template <typename Row, typename Link>
void linkFields(FilesetContainerFileRecord& record, Row& file, Link link)
{
    link(record.id, file.id);
    link(record.parentId, file.parent_id);
    link(record.creationDate, file.creation_date);
    link(record.modificationDate, file.modification_date);
    link(record.macFileType, file.mac_file_type);
    link(record.macCreator, file.mac_creator);
    link(record.dataForkCrc, file.crc_data_fork);
    link(record.resourceForkCrc, file.crc_resource_fork);
    link(record.access.owner, file.unix_owner_id);
    link(record.access.group, file.unix_group_id);
    link(record.access.mode, file.unix_mode);
    link(record.flags, file.file_flags);
    link(record.productBits, file.zephtor_bits);
    // Through values: the record doesn't align these as a reference to them would have to be.
    quint64 dataSize = record.dataForkSize;
    quint64 resourceSize = record.resourceForkSize;
    link(dataSize, file.data_fork_size);
    link(resourceSize, file.resource_fork_size);
    // Matters when `link` writes to the record: the values have changed only then, and nothing
    // else puts them into it.
    record.dataForkSize = dataSize;
    record.resourceForkSize = resourceSize;
}

template <typename Row, typename Link>
void linkFields(FilesetContainerFolderRecord& record, Row& folder, Link link)
{
    link(record.id, folder.id);
    link(record.parentId, folder.parent_id);
    link(record.creationDate, folder.date_created);
    link(record.modificationDate, folder.date_modified);
    link(record.access.owner, folder.unix_owner_id);
    link(record.access.group, folder.unix_group_id);
    link(record.access.mode, folder.unix_mode);
    link(record.flags, folder.folder_flags);
}

// `part` is a copy, so the caller's stays in host order and can still be counted up and written
// again.
template <typename Part>
void appendFixedPart(QByteArray& bytes, Part part)
{
    part.swapByteOrder();
    bytes.append(reinterpret_cast<const char*>(&part), sizeof part);
}

template <typename Part>
std::optional<Part> fixedPartAtStart(QByteArrayView bytes)
{
    Part part;
    if (size_t(bytes.size()) < sizeof part)
        return std::nullopt;
    std::memcpy(static_cast<void*>(&part), bytes.data(), sizeof part);
    part.swapByteOrder();
    return part;
}

// Takes the records off the start of `bytes`.
template <typename Record, typename Row>
bool readRecords(QByteArrayView& bytes, quint32 count, std::vector<Row>& rows)
{
    // Checked before the rows are allocated, so a count can't claim more than the bytes could
    // hold: 1000 bytes have room for at most 8 file records of 116.
    if (count > size_t(bytes.size()) / sizeof(Record))
        return false;
    rows.resize(count);
    for (Row& row : rows) {
        std::optional<Record> record = fixedPartAtStart<Record>(bytes);
        // The name is bounded first, because it goes into a buffer of fixed size. A file record
        // with a name of 6 bytes and a descriptor of 20 must be at least 116 + 6 + 20 = 142 long.
        // A longer one is accepted, and its surplus skipped below.
        if (!record || record->nameLength > kMaxNameLength || record->nameLength % 2 != 0 ||
            record->recordLength > bytes.size() ||
            record->recordLength < sizeof(Record) + record->nameLength + record->descriptorLength)
            return false;
        linkFields(*record, row, []<typename To>(auto from, To& to) { to = To(from); });
        char16_t name[kMaxNameLength / 2]; // a record can lie at an odd address
        std::memcpy(name, bytes.data() + sizeof(Record), record->nameLength);
        row.name = fromUtf16BigEndian(name, record->nameLength / 2);
        if (record->descriptorLength > 0)
            row.sd = QByteArray(bytes.data() + sizeof(Record) + record->nameLength,
                                record->descriptorLength);
        bytes = bytes.sliced(record->recordLength);
    }
    return true;
}

} // namespace

void FilesetContainerHeader::swapByteOrder()
{
    const quint32 asStored = reservedAsStored;
    swapWords(*this);
    reservedAsStored = asStored;
}

void FilesetContainerFileRecord::swapByteOrder()
{
    // On a little-endian host, swapping 0x0000000100000002 word by word would store 00000002
    // 00000001, with the halves exchanged. So the sizes are saved first and swapped as 64 bits.
    const quint64 dataSize = dataForkSize;
    const quint64 resourceSize = resourceForkSize;
    swapWords(*this);
    dataForkSize = qToBigEndian(dataSize);
    resourceForkSize = qToBigEndian(resourceSize);
}

void FilesetContainerFolderRecord::swapByteOrder()
{
    swapWords(*this);
}

FilesetContainerWriter::FilesetContainerWriter(QIODevice& device,
                                               const FilesetContainerHeader& header,
                                               const QByteArray& properties)
    : m_device(device), m_start(device.pos()), m_header(header)
{
    m_header.startTag = m_header.endTag = kContainerHeaderTag;
    m_header.formatVersion = kContainerFormatVersion;
    m_header.platform = m_header.platformAgain = thisPlatformCode();
    m_header.propertiesLength = quint32(properties.size());
    // Counted from the container's start, not the device's: properties of 1000 bytes put the first
    // file record at 60 + 1000 = 1060.
    m_header.firstFileOffset = quint32(sizeof m_header) + m_header.propertiesLength;
    appendFixedPart(m_pending, m_header); // once more at the end, when the records are counted
    m_pending += properties;
}

void FilesetContainerWriter::add(const DB_File& file)
{
    addRecord<FilesetContainerFileRecord>(file);
    ++m_header.fileCount;
}

void FilesetContainerWriter::add(const DB_Folder& folder)
{
    addRecord<FilesetContainerFolderRecord>(folder);
    ++m_header.folderCount;
}

bool FilesetContainerWriter::finish()
{
    writePending();
    // This is the container's end only because everything pending has been written. The final
    // header is as long as the provisional one and so replaces exactly that; the last seek leaves
    // the device behind the container.
    const qint64 end = m_device.pos();
    appendFixedPart(m_pending, m_header);
    m_hasFailed = m_hasFailed || !m_device.seek(m_start);
    writePending();
    return !m_hasFailed && m_device.seek(end);
}

template <typename Record, typename Row>
void FilesetContainerWriter::addRecord(const Row& row)
{
    const QByteArray name = toUtf16BigEndian(row.name);
    Record record;
    linkFields(record, row, []<typename To>(To& to, auto from) { to = To(from); });
    record.startTag = record.endTag = kContainerRecordTag;
    record.nameLength = quint32(name.size());
    record.descriptorLength = quint32(row.sd.size());
    record.recordLength = quint32(sizeof record) + record.nameLength + record.descriptorLength;
    appendFixedPart(m_pending, record);
    m_pending.append(name).append(row.sd);
    if (m_pending.size() >= kWriteSize)
        writePending();
}

void FilesetContainerWriter::writePending()
{
    // After one failure nothing more is written, but the buffer is still emptied, so later adds
    // don't pile up in memory.
    m_hasFailed = m_hasFailed || m_device.write(m_pending) != m_pending.size();
    m_pending.resize(0);
}

bool writeFilesetContainer(QIODevice& device, FilesetContainerHeader header,
                           const QByteArray& properties, const ContainerRecords& records)
{
    FilesetContainerWriter writer(device, header, properties);
    for (const DB_File& file : records.files)
        writer.add(file);
    for (const DB_Folder& folder : records.folders)
        writer.add(folder);
    return writer.finish();
}

bool hasContainerHeader(const QByteArray& bytes)
{
    const auto header = fixedPartAtStart<FilesetContainerHeader>(bytes);
    return header && header->startTag == kContainerHeaderTag &&
           header->endTag == kContainerHeaderTag;
}

std::optional<ContainerRecords> readBatchPayload(const QByteArray& bytes)
{
    if (!hasContainerHeader(bytes))
        return std::nullopt;
    const FilesetContainerHeader header = *fixedPartAtStart<FilesetContainerHeader>(bytes);
    // The offset may equal the size: then `rest` is empty, and only counts of 0 pass. The
    // properties in front of it aren't looked at.
    if (header.firstFileOffset < sizeof header || header.firstFileOffset > bytes.size())
        return std::nullopt;
    QByteArrayView rest = QByteArrayView(bytes).sliced(header.firstFileOffset);
    ContainerRecords records;
    // The order is the container's: the first call leaves `rest` at the first folder record. Bytes
    // behind the last folder are ignored.
    if (!readRecords<FilesetContainerFileRecord>(rest, header.fileCount, records.files) ||
        !readRecords<FilesetContainerFolderRecord>(rest, header.folderCount, records.folders))
        return std::nullopt;
    return records;
}
