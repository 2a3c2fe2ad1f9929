// The preferences and the status that a booster keeps: which values there are, of which kind, and
// which of them an administrator may change.
#pragma once

#include <QJsonObject>
#include <QString>

#include <span>

struct BoosterField {
    enum Kind {
        UInt16,
        UInt32,
        UInt64,
        Text,    // as it is written in the booster's document
        Utf16,   // text, written as UTF-16
        Version, // three numbers, one a byte
    };

    const char* name;
    Kind kind;
    bool changeable = false;
    // What an administrator may set, where that is less than the kind allows.
    double min = 0;
    double max = 0;
};

extern const std::span<const BoosterField> boosterPreferenceFields;
extern const std::span<const BoosterField> boosterStatusFields;

// What is wrong with the first value that a booster must not be sent, for people; empty when
// nothing is. Keys that aren't in the table pass.
QString validateBoosterPreferences(const QJsonObject& preferences);
