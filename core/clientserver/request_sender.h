// Who sent a request, as far as the certificate proves it.
#pragma once

#include "runtime/ids.h"

#include <QByteArray>
#include <QString>

#include <stdexcept>

// What imaging clients name; they are no clients of the model.
constexpr ucgid_t kImagingClientId = 100;

struct RequestSender {
    ucgid_t provenId = 0;         // the client that the certificate was issued to; 0: none yet
    QByteArray serialNumber = {}; // of the certificate, in decimal
    QString machineId = {};       // its common name
    bool speaksForOthers = false; // a booster
};

class WrongSender : public std::logic_error {
    using std::logic_error::logic_error;
};

// Both throw WrongSender when the sender may not speak for this client. Call one before
// touching data of a client that a request names. The database is asked only before a refusal.
void checkRequestUcgIdMatchesSignature(const RequestSender& sender, ucgid_t requestId);
// For a client that may not have a machine id yet: `machineId` is the one that it is about to get.
void checkRequestUcgIdMatchesSignature(const RequestSender& sender, ucgid_t requestId,
                                       const QString& machineId);
