// MiniXML: named scalar values as lines of text, in which boosters and clients keep and send small
// records. In spite of its name it is no XML:
//
//     <miniXML 1.0 ...>
//     <begin>
//     <numFilesServed><UINT64><2><17>
//     <boosterName><ASCII><5><Attic>
//     <end>
//
// A value is found by a plain search for its name, so an earlier value that holds "<name>" hides
// it, and only lengths of up to three digits can be read back. Boosters read these documents the
// same way.
#pragma once

#include <QByteArray>
#include <QVariantMap>

namespace MiniXML {

enum Type : qint16 { UINT16 = 1, UINT32 = 2, UINT64 = 3, ASCII = 4, HEX = 5, UTF16 = 6 };

// Writers. A document is one header, the values, and one end.
void writeHeader(QByteArray& document); // starts anew
void writeUInt16(QByteArray& document, const char* name, quint16 value);
void writeUInt32(QByteArray& document, const char* name, quint32 value);
void writeUInt64(QByteArray& document, const char* name, quint64 value);
void writeAscii(QByteArray& document, const char* name, const QByteArray& value);
void writeHex(QByteArray& document, const char* name, const QByteArray& bytes);
void writeUtf16(QByteArray& document, const char* name, const QString& text);
void writeEnd(QByteArray& document);

// A whole document. Texts are written as UTF16, numbers and bools by their width; values of other
// types are left out, with a line in the log.
QByteArray writeVariantMap(const QVariantMap& values);

enum Result : qint16 {
    Found = 0,
    WrongType = -1,
    NoHeader = -2,
    NoBegin = -3,
    NoEnd = -4,
    NoSuchName = -5,
    Malformed = -6, // also when the value would reach past the end of the document
    UnknownType = -7
};

// The value as it is written. The type is told whenever it was recognised.
Result findValue(const QByteArray& document, const QByteArray& name, QByteArray& value,
                 qint16& type);
Result getRawValue(const QByteArray& document, const char* name, QByteArray& value);
// Of "<prefix>1", "<prefix>2" and so on, as far as they follow each other: in one pass.
QByteArrayList getRawSeries(const QByteArray& document, const QByteArray& prefix);

// Typed readers: Found, or WrongType for every failure, and then the output stays as it was.
Result getUInt16(const QByteArray& document, const char* name, quint16& value);
Result getUInt32(const QByteArray& document, const char* name, quint32& value);
Result getUInt64(const QByteArray& document, const char* name, quint64& value);
Result getHex(const QByteArray& document, const char* name, QByteArray& bytes);
// The code units of a UTF16 value, in the byte order of this machine.
Result getUtf16Bytes(const QByteArray& document, const char* name, QByteArray& bytes);
Result getUtf16(const QByteArray& document, const char* name, QString& text); // empty on failure
QString getUtf16OrDefault(const QByteArray& document, const char* name);      // "(no value)"
// The value of any type as it is written; a failure is that of findValue.
Result getUtf8(const QByteArray& document, const char* name, QString& text);

} // namespace MiniXML
