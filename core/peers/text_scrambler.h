// Makes a text unreadable at a glance. This is no encryption: whoever has the key, or a few known
// texts, reads everything.
#pragma once

#include <QString>

// A text that ends in U+00FF counts as scrambled already and stays as it is; the empty text too.
// Without a key nothing is scrambled.
QString scrambleString(const QString& text, QStringView key);
// Gives back any other text unchanged.
QString unscrambleString(const QString& text, QStringView key);
