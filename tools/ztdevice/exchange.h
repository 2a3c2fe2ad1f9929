// What a device puts into a request, and what it finds in the answer, for every kind of request.
#pragma once

#include "transport/request.h"

struct DeviceRequest {
    BoosterRequest header;
    QByteArray payload;
    QString saveTo; // the file for what is downloaded; may be empty

    QByteArray bytes() const;
};

// `words` are "CODE", or "CODE:SUBTYPE", and any number of "FIELD=VALUE" for the header's words or
// the fields of the kind's message. "json={…}" fills the message from a JSON text, "payload=@FILE"
// sends a file in its place. Throws std::runtime_error for what can't be sent.
DeviceRequest makeRequest(const QStringList& words);

// Reads the whole answer to `request`; waits for it up to `timeoutMs`. Text for people, with
// secrets left out. Throws std::runtime_error when it isn't the answer that this kind has.
QString readAnswer(const DeviceRequest& request, QIODevice& answer, int timeoutMs);
