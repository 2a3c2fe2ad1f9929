/*
 * Puts relative paths behind the source or build folder, both fixed at compile time.
 */
#include "support/locations.h"

QString sourcePath(const QString& relative)
{
    return QStringLiteral(ZEPHTOR_SOURCE_DIR "/") + relative;
}

QString buildPath(const QString& relative)
{
    return QStringLiteral(ZEPHTOR_BINARY_DIR "/") + relative;
}
