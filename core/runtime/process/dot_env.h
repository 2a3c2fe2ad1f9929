// The .env file: lines NAME=VALUE that become environment variables of the process. It holds
// secrets, so that messages name lines and variables, never values.
#pragma once

#include <QByteArray>

#include <optional>

// Applies the file, when there is one. Call it before any other thread exists: changing the
// environment beside running threads can crash them. With `keepExisting` a variable that is already
// set wins over the file.
void loadDotEnv(bool keepExisting, const QByteArray& path);

// What the file that was applied says by now, for a value that may have been corrected since. None
// when it doesn't name the variable, or the environment had a value of its own.
std::optional<QByteArray> currentDotEnvValue(const QByteArray& name);

struct ExpandedValue {
    QByteArray text;
    bool ok = false;
};

// Replaces "$NAME" (up to the next blank or the end) and "${NAME}" by the variables' values. An
// undefined variable or a missing "}" is a failure.
ExpandedValue expandDotEnvVariables(unsigned lineNumber, const QByteArray& value);
