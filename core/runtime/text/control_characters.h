// Keeps texts from outside from looking like lines of a log, and from steering the terminal that
// shows it.
#pragma once

#include <QString>

// Makes control characters and line breaks visible, such as "\n". `keepIndentedLines` leaves tabs
// alone, and line breaks that one follows.
QString escapeControlCharacters(const QString& text, bool keepIndentedLines = false);
