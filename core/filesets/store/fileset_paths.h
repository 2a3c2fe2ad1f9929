// Names of fileset content inside the data folder. Only names are built here; nothing is touched.
//
// `kind` says what the path holds: 'D' data and 'R' resource forks of a file, 'F' a fileset folder,
// 'X' a fileset folder under construction. Kinds that a builder doesn't know give an empty text.
#pragma once

#include <QString>

QString filesetsIndexPath(const QString& folder);
QString filesetsFolderPath(const QString& dataFolder);
QString filesetPackagePath(const QString& dataFolder, quint32 id);
QString adminWorkFolderPath(const QString& dataFolder);
QString filesetsRootFolderPath(const QString& dataFolder);
QString filesetsZtFolderPath(const QString& dataFolder, quint32 id);
QString filesetsTempZtFolderPath(const QString& dataFolder, quint32 id);
QString filesetsVersionFolderPath(const QString& dataFolder, quint32 id, quint32 version);
QString filesetsVersionFolderTempPath(const QString& dataFolder, quint32 id, quint32 version);
QString reinstallFolderPath(const QString& dataFolder, quint64 id);
QString filesetRevisionZtdPath(const QString& dataFolder, quint32 id, char kind);
QString filesetRevisionZtdTempPath(const QString& dataFolder, quint32 id, char kind);
QString adminWorkPath(const QString& dataFolder, quint32 id, char kind);
QString filesetContainerPath(const QString& dataFolder, quint32 id, char kind);
QString filesetFolderPath(const QString& dataFolder, quint32 id, char kind, bool inAdminWork);
