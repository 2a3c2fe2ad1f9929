#pragma once

#include "runtime/db/connection.h"

// The token with which the server processes log on at the companion services: the default one of a
// superuser. False when it can't be read or decrypted. `token` only changes when there is one, so
// that a working token is never replaced by nothing.
bool getInvSharedSecret(const ZT::DatabaseConnectionPtr& connection, QString& token);

// Reads it anew, on the thread's connection, and gives it to the clients of the companion services;
// when there is none, they keep theirs. False, with a line in the log, when it can't be read.
bool renewOwnToken();
