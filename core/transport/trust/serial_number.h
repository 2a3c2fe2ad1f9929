#pragma once

#include <QByteArray>

class QSslCertificate;

// The whole serial number, as the database has it. Empty without one.
QByteArray decimalSerialNumber(const QSslCertificate& certificate);
