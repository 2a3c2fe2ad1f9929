// Which package has brought a file, from dpkg's lists of files. Any thread may ask.
#pragma once

#include <QHash>
#include <QSet>
#include <QString>

#include <functional>

// For those of the paths that a list names, exactly as it does. The lists are read again only when
// dpkg has been at work or other paths are asked for. After a cancel the answer is incomplete.
QHash<QByteArray, QString> packageOwners(const QString& dpkgDirectory,
                                         const QSet<QByteArray>& paths,
                                         const std::function<bool()>& isCancelled = {});
