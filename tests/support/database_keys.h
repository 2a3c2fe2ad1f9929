// Database keys that a test exchanges, and the server's proxy credentials. Needs folders of its
// own.
#pragma once

#include "runtime/paths.h"
#include "runtime/settings.h"

#include <QDir>
#include <QFile>

// Makes the key of this letter the current one, and gives the path of a copy that stays.
inline QString useDatabaseKey(char letter)
{
    const QString copy = symmetricKeyFilePath() + '.' + letter;
    QDir().mkpath(QFileInfo(copy).path());
    for (const QString& path : {symmetricKeyFilePath(), copy}) {
        QFile file(path);
        file.open(QIODevice::WriteOnly);
        file.write(QByteArray(32, letter) + "\n__sep__\n" + QByteArray(16, letter));
    }
    return copy;
}

inline std::unique_ptr<QSettings> serverSettings()
{
    return createSettings(QSettings::SystemScope, "zephtor", "ztxserver");
}

inline QByteArray storedProxyBytes()
{
    const auto settings = serverSettings();
    settings->sync();
    return settings->value("proxyConfig").toByteArray();
}
