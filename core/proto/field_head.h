// For who sends a long field of a message piece by piece.
#pragma once

#include <QByteArray>

// What comes before the bytes of a text, of bytes or of a message.
QByteArray fieldHead(int field, quint64 length);
