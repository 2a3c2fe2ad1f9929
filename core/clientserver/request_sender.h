// Who sent a request, as far as the certificate proves it, and for whom it may speak. One rule for
// both roads; the first line that fits holds:
//
//   revoked, in its row or on the CA's list     nobody
//   over TLS, with the boosters' name           any client
//   over TLS, no DNS name and no device's row   any client: it may be an older booster
//   any other                                   its own client, and one whose machine id is its
//                                               common name; while it has no client, also ids
//                                               that the cache doesn't know
//
// Any thread may call; nothing here waits for the database.
#pragma once

#include "runtime/ids.h"

#include <QByteArray>
#include <QString>

#include <stdexcept>

class QSslCertificate;

namespace msg {
struct Sender;
}

// What imaging clients name; they are no clients of the model, and everybody may speak for them.
constexpr ucgid_t kImagingClientId = 100;

struct RequestSender {
    ucgid_t provenId = 0;         // the client that the certificate was issued to; 0: none yet
    QByteArray serialNumber = {}; // of the certificate, in decimal
    QString machineId = {};       // its common name
    bool speaksForOthers = false; // a booster
    bool isRevoked = false;       // no handler is called for such a sender
};

RequestSender senderOf(const QSslCertificate& certificate); // over TLS
RequestSender senderOf(const msg::Sender& origin);          // over the message bus

class WrongSender : public std::logic_error {
    using std::logic_error::logic_error;
};

// Both throw WrongSender when the sender may not speak for this client. Call one before touching
// data of a client that a request names. A refusal has the certificate's row read again, so that
// the next request of a device that has just become that client passes.
void checkRequestUcgIdMatchesSignature(const RequestSender& sender, ucgid_t requestId);
// For a client that exists, whatever the cache knows. `machineId` is the one that it has or is
// about to get; it may be empty.
void checkRequestUcgIdMatchesSignature(const RequestSender& sender, ucgid_t requestId,
                                       const QString& machineId);

// Whether the certificate belongs to that very client: a booster's never does.
bool isOwnClient(const RequestSender& sender, ucgid_t id);
