// Serial numbers and MAC addresses, as people type them in and as machines report them.
#pragma once

#include <QString>

// 00:1A:2B:3C:4D:5E, 00-1a-2b-3c-4d-5e, 001a.2b3c.4d5e, or an address of eight bytes before one.
bool isMacAddress(const QString& serialOrMac);

// What devices report that have no serial number or keep it secret, such as "Default string" or
// "0123456789ABCDEF". Thousands share each.
bool isFillerSerial(const QString& serial);

// Letters and digits only, as nothing but a serial number is, and no filler.
bool isSerialNumber(const QString& serialOrMac);

// The form to compare: without case, a MAC address also without separators. Empty for a filler.
QString comparableSerial(const QString& serialOrMac);

// Whether both are known and can't be the same machine's. A MAC address says nothing about a serial
// number.
bool serialsContradict(const QString& one, const QString& other);

// Whether a client that was entered with `entered` is for a machine that reports `reported`: one
// with a serial number waits for exactly that, any other for the first that fits.
bool isEnteredFor(const QString& entered, const QString& reported);
