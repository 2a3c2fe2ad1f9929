// Whose certificates requests come with, for both roads: the database's table as the last cycle has
// read it, and single rows that were read again since. Any thread may call, and none waits for the
// database.
#pragma once

#include "admindb/clients/device_certificates.h"

#include <QThreadPool>

#include <shared_mutex>
#include <unordered_set>

class CertificateOwners {
public:
    CertificateOwners();
    ~CertificateOwners();

    // The number is decimal. Without a value for a certificate that has no row.
    std::optional<CertificateRow> find(const QByteArray& serialNumber) const;

    void replace(CertificateRows rows);
    // In the background, and once for a certificate until the next `replace`.
    void readAgainSoon(const QByteArray& serialNumber);

private:
    void readAgain(const QByteArray& serialNumber, quint64 generation);

    mutable std::shared_mutex m_mutex; // never held during a query
    CertificateRows m_rows;
    std::unordered_set<QByteArray> m_askedFor;
    quint64 m_generation = 0; // of `m_rows`

    QThreadPool m_reader; // last, so that it ends first
};
