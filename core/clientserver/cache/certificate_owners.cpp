/*
 * Answers from a table in memory and refreshes single rows on a background thread. Each such read
 * carries the generation of the table it was asked for, and drops its result if `replace` has
 * raised that number meanwhile.
 */
#include "clientserver/cache/certificate_owners.h"

#include "runtime/db/database_mgr.h"
#include "runtime/log.h"

#include <mutex>

CertificateOwners::CertificateOwners()
{
    m_reader.setMaxThreadCount(1);
}

CertificateOwners::~CertificateOwners()
{
    m_reader.clear();
}

std::optional<CertificateRow> CertificateOwners::find(const QByteArray& serialNumber) const
{
    const std::shared_lock lock(m_mutex);
    const auto row = m_rows.find(serialNumber);
    return row == m_rows.end() ? std::nullopt : std::optional(row->second);
}

void CertificateOwners::replace(CertificateRows rows)
{
    // Reads that haven't begun are pointless with a new table; one that is running is caught by
    // the generation.
    m_reader.clear();
    const std::unique_lock lock(m_mutex);
    m_rows.swap(rows); // the old ones go after the lock
    m_askedFor.clear();
    ++m_generation;
}

void CertificateOwners::readAgainSoon(const QByteArray& serialNumber)
{
    std::unique_lock lock(m_mutex);
    if (serialNumber.isEmpty() || !m_askedFor.insert(serialNumber).second)
        return;
    const quint64 generation = m_generation;
    lock.unlock();
    m_reader.start([this, serialNumber, generation] { readAgain(serialNumber, generation); });
}

void CertificateOwners::readAgain(const QByteArray& serialNumber, quint64 generation)
{
    try {
        const auto row = dbCertificateRow(
            ZT::DatabaseMgr::createConnection(ZT::databaseMgrClassName(), true), serialNumber);
        const std::unique_lock lock(m_mutex);
        if (generation != m_generation)
            return; // what the cycle has brought may be newer
        if (row)
            m_rows.insert_or_assign(serialNumber, *row);
        else
            m_rows.erase(serialNumber);
    } catch (const std::exception& error) {
        // The serial stays in m_askedFor after a failure, so it isn't read again before the next
        // `replace`.
        logMessage(kLogFatal, "The certificate with serial %1 can't be looked up: %2", serialNumber,
                   error.what());
    }
}
