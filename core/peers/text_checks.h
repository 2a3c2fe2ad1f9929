// Questions asked of a text.
#pragma once

#include <QString>

// Whether every line ends this way and at least one line ends at all. A lone CR is no line ending.
bool usesCrLfLineEndings(const QString& text);
bool usesLfLineEndings(const QString& text);

bool looksLikeXml(const QString& text);

// Identifiers of devices. An empty one is valid: the device hasn't told it yet.
bool isValidMacAddress(const QString& text);
bool isValidSerialNumber(const QString& text);
// Macs are known by their serial number, every other platform by a MAC address.
bool isValidDeviceIdentifier(const QString& identifier, int platformCode);
