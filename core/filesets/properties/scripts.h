// Which of its files a fileset runs, when and how. Its properties say so in three forms:
//
// - One list for each kind. They count only in a map that has the activation list: "kind-split".
// - Two legacy forms of the activation scripts alone, "filesToExecute" and the poorer "exec". In a
//   map that isn't kind-split they are all the scripts there are.
// - The contents of scripts that run before the files are there, by file id.
//
// The changes keep the forms in step. A list that can't be read counts as absent.
#pragma once

#include "filesets/formats/plist.h"
#include "runtime/ids.h"

#include <QHash>
#include <QMap>
#include <QStringList>

namespace gpb_client {
class EmbeddedScript;
class FileToExecute;
class FileToExecuteArray;
} // namespace gpb_client

enum class ScriptKind : quint8 {
    Requirements = 1,
    Preflight = 2,
    Activation = 3,
    Postflight = 4,
    Verification = 5,
    PreUninstallation = 6,
    PostUninstallation = 7,
    PackageInstaller = 8, // only reported: it has a display name, but no list
};

// By file id.
using ScriptMap = QMap<quint32, gpb_client::FileToExecute>;
using EmbeddedScriptMap = QMap<quint32, gpb_client::EmbeddedScript>;
using ScriptEnvironment = QMap<QString, QString>;

// Empty for an unknown kind.
QString scriptKindName(ScriptKind kind);
QString scriptKindPropertyKey(ScriptKind kind);
QString scriptKindDisplayName(ScriptKind kind);
// The kinds that have a list, in ascending order.
const QList<ScriptKind>& allExecutionTypes();

// The folder on the device in which the scripts of this fileset lie.
QString scriptPath(const PropertyMap& props, quint32 number);

bool usesScriptKindKeys(const PropertyMap& props);

// One kind's list as it is stored. `out` is cleared first; false when it is absent or damaged.
bool getScriptsFromProperties(ScriptKind kind, const PropertyMap& props,
                              gpb_client::FileToExecuteArray& out);
void setScriptsInProperties(ScriptKind kind, PropertyMap& props,
                            const gpb_client::FileToExecuteArray& scripts);
// Of a map in either form. A legacy map appends its scripts to `out`, for activation alone.
void getScriptsOfKind(const PropertyMap& props, gpb_client::FileToExecuteArray& out,
                      ScriptKind kind);

// The legacy forms alone.
ScriptMap readScriptMap(const PropertyMap& props);
void writeScriptMap(const ScriptMap& scripts, PropertyMap& props); // an empty one removes the keys
void removeLegacyScriptKeys(PropertyMap& props);
void setLegacyScripts(const gpb_client::FileToExecuteArray& scripts, PropertyMap& props);
// These replace the file's entry, or append one.
void writeLegacyScript(const gpb_client::FileToExecute& script, PropertyMap& props);
void setLegacyScript(quint32 id, bool wait, qint32 waitMinutes, const QStringList& arguments,
                     const ScriptEnvironment& environment, bool dosWindow, PropertyMap& props);
void setLegacyExecEntry(quint32 id, bool wait, qint32 waitMinutes, const QString& args,
                        bool dosWindow, PropertyMap& props);

// Merge the file's entry into `out`, if it has one.
void findLegacyScript(quint32 fileId, const PropertyMap& props, gpb_client::FileToExecute& out);
void findScript(quint32 fileId, const PropertyMap& props, gpb_client::FileToExecute& out,
                ScriptKind kind);
// The first kind that runs the file; activation when none does.
ScriptKind scriptKindOfFile(const PropertyMap& props, quint32 fileId);

// A legacy map ignores the kind. A kind-split map without a list of that kind stays as it is.
void setScript(quint32 id, bool wait, qint32 waitMinutes, const QStringList& arguments,
               const ScriptEnvironment& environment, bool dosWindow, PropertyMap& props,
               ScriptKind kind);

// These tell whether the properties must be stored again.
bool changeScriptFileId(quint32 oldId, quint32 newId, PropertyMap& props);
// All at once, old id to new id. `dropUnmapped` removes the scripts of every other file.
bool renumberScriptFiles(const QHash<quint32, quint32>& idMap, PropertyMap& props,
                         bool dropUnmapped);
// Between maps of different form, `to` ends kind-split.
bool moveScriptsOfFile(quint32 fileId, PropertyMap& from, PropertyMap& to);
bool removeScriptsOfFile(quint32 fileId, PropertyMap& props);
bool removeScriptsOfFiles(const IDSet& fileIds, PropertyMap& props);

// `out` is cleared first; false when there is no such map. Damaged entries are logged and skipped.
bool getEmbeddedScripts(const PropertyMap& props, EmbeddedScriptMap& out);
void setEmbeddedScripts(PropertyMap& props, const EmbeddedScriptMap& scripts);
