/*
 * Turns the numbers of a file's verification and overwrite settings into fixed, untranslated
 * English text.
 */
#include "filesets/properties/file_modes.h"

QString fileVerificationModeName(quint32 mode)
{
    switch (mode) {
    case 0:
        return QStringLiteral("Self Healing");
    case 1:
        return QStringLiteral("Download If Missing");
    case 2:
        return QStringLiteral("Ignore At Verify (Left Behind)");
    default:
        return QStringLiteral("?");
    }
}

QString fileOverwriteModeName(quint32 flag)
{
    // The flag is compared whole, not bit by bit: 48, which is 16 and 32 together, gives the empty
    // text.
    switch (flag) {
    case 16:
        return QStringLiteral("No Overwrite");
    case 32:
        return QStringLiteral("Don't overwrite existing files upon deployment");
    default:
        return {};
    }
}
