// What every program does once, early, on its main thread: the types and defaults that the whole
// process shares, and the first lines of its log.
#pragma once

#include <QSslSocket>
#include <QString>

// For the programs themselves, right after they have made the application object: gives it its
// name, sets a file-creation mask that lets nobody else write, and calls the next function.
void startProgram(const QString& name);

// Before any thread or network object exists. Outgoing TLS connections verify their peer from here
// on; listeners choose for themselves what they ask of a client.
void initMetaTypesAndNetworkLayer(bool installMessageHandler);

// The first lines of a program's log, at the level that the level file asks for.
void logLaunch();
void logPlatformBanner();

// The two limits of log rotation, MAX_LOG_FILE_SIZE and MAX_NUM_LOG_FILES. A value that is no
// number leaves its limit as it was.
void applyLogLimitsFromEnvironment();
