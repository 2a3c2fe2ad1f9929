#pragma once

#include <QByteArray>

// What a column holds encrypted under the database key. Empty, after a line in the log, when it
// can't be decrypted: because of another key, damage, or a key file that is missing.
QByteArray decryptStoredSecret(const QByteArray& stored);
