// Names one item of the model, for locks, permissions and change packets: its type and its id,
// ordered by type, then id.
#pragma once

#include <QMetaType>

#include <compare>

struct ObjectKey {
    quint32 type = 0;
    quint64 id = 0;

    friend auto operator<=>(const ObjectKey&, const ObjectKey&) = default;
};
Q_DECLARE_METATYPE(ObjectKey)

// Stands for the whole model; locked while the model is being reverted. The id is -8 in 32 bits.
inline constexpr ObjectKey kModelRevertKey{5, 4294967288};
