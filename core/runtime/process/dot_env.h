// The .env file: lines NAME=VALUE that become environment variables of the process. It holds
// secrets, so that messages name lines and variables, never values.
#pragma once

#include <QByteArray>

// Applies the file, when there is one. Call it before any other thread exists: changing the
// environment beside running threads can crash them. With `keepExisting` a variable that is already
// set wins over the file.
void loadDotEnv(bool keepExisting, const QByteArray& path);

struct ExpandedValue {
    QByteArray text;
    bool ok = false;
};

// Replaces "$NAME" (up to the next blank or the end) and "${NAME}" by the variables' values. An
// undefined variable or a missing "}" is a failure.
ExpandedValue expandDotEnvVariables(unsigned lineNumber, const QByteArray& value);
