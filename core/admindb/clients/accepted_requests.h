// The certificate requests that an administrator has accepted with a new client, until the auth
// service knows. It may be away for longer than this process lives, so what it hasn't taken also
// waits in a file: no table tells whose request was accepted, and a guess could let a stranger in.
// Any thread may call.
#pragma once

#include "runtime/db/connection.h"

#include <QStringList>

// Waits for the first try.
void acceptCertificateRequests(const QStringList& deviceIds);
// What a predecessor couldn't tell, but for devices that are no clients any more.
void acceptRemainingCertificateRequests(const ZT::DatabaseConnectionPtr& connection);
