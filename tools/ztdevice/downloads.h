// The requests for files and manifests, whose answers begin with a reply header.
#pragma once

#include "exchange.h"

bool isDownload(quint32 code);

// False when the name is none of: id, version, crc, offset, form (=message), list_missing (=1), and
// for the lists file=ID:FORK:SIZE[:VERSION[:OFFSET]] and revision=ID:VERSION.
bool setDownloadField(DeviceRequest& request, const QString& name, const QString& value);

// As readAnswer. What follows the header also goes into the request's file, if it names one; a
// download from an offset goes to that place in it.
QString readDownload(const DeviceRequest& request, QIODevice& answer, int timeoutMs);
