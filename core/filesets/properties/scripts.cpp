#include "filesets/properties/scripts.h"

#include "filesets/formats/variant_maps.h"
#include "filesets/properties/properties.h"
#include "proto/messages.h"
#include "runtime/names/fileset_keys.h"
#include "runtime/paths.h"
#include "runtime/text.h"

#include "zephtor/zt_gpb/ZTClientMessages.pb.h"

#include <QDebug>

#include <algorithm>

using namespace fileset_keys;
using gpb_client::FileToExecute;
using gpb_client::FileToExecuteArray;

namespace {

struct KindRow {
    ScriptKind kind;
    const char* name;
    QLatin1StringView key;
    const char* displayName;
};

using enum ScriptKind;
constexpr KindRow kUnknownKind{{}, "", {}, ""};
constexpr KindRow kKinds[] = {
    {Requirements, "requirements", kRequirementScripts, "Requirement Scripts"},
    {Preflight, "preflight", kPreflightScripts, "Preflight Scripts"},
    {Activation, "activation", kActivationScripts, "Activation Scripts"},
    {Postflight, "postflight", kPostflightScripts, "Postflight Scripts"},
    {Verification, "verification", kVerificationScripts, "Verification Scripts"},
    {PreUninstallation, "preuninstallation", kPreUninstallationScripts,
     "Pre-Uninstallation Scripts"},
    {PostUninstallation, "postuninstallation", kPostUninstallationScripts,
     "Post-Uninstallation Scripts"},
    {PackageInstaller, "", {}, "Package Installer Script"},
};

const KindRow& rowOf(ScriptKind kind)
{
    const auto row = std::ranges::find(kKinds, kind, &KindRow::kind);
    return row != std::end(kKinds) ? *row : kUnknownKind;
}

std::optional<FileToExecuteArray> listUnder(QLatin1StringView key, const PropertyMap& props)
{
    const auto value = props.values.find(key);
    FileToExecuteArray list;
    if (key.isEmpty() || value == props.values.end() ||
        !readProtobufFromByteArray(list, value->toByteArray()))
        return std::nullopt;
    return list;
}

std::optional<FileToExecuteArray> listOfKind(ScriptKind kind, const PropertyMap& props)
{
    return listUnder(rowOf(kind).key, props);
}

FileToExecuteArray toList(const ScriptMap& scripts)
{
    FileToExecuteArray list;
    for (const FileToExecute& script : scripts)
        *list.add_filestoexecute() = script;
    return list;
}

const FileToExecute* firstEntryOf(quint32 fileId, const std::optional<FileToExecuteArray>& list)
{
    if (!list)
        return nullptr;
    const auto& entries = list->filestoexecute();
    const auto entry = std::find_if(entries.begin(), entries.end(),
                                    [&](const auto& entry) { return entry.id() == fileId; });
    return entry != entries.end() ? &*entry : nullptr;
}

void replaceOrAppend(FileToExecuteArray& list, const FileToExecute& script)
{
    bool replaced = false;
    for (FileToExecute& entry : *list.mutable_filestoexecute()) {
        if (entry.id() == script.id()) {
            entry = script;
            replaced = true;
        }
    }
    if (!replaced)
        *list.add_filestoexecute() = script;
}

// Takes the entries of these files out of the kind's list, and returns them.
FileToExecuteArray takeEntries(const IDSet& fileIds, ScriptKind kind, PropertyMap& props)
{
    FileToExecuteArray taken;
    FileToExecuteArray rest;
    if (const auto list = listOfKind(kind, props)) {
        for (const FileToExecute& entry : list->filestoexecute())
            *(fileIds.contains(entry.id()) ? taken : rest).add_filestoexecute() = entry;
    }
    if (taken.filestoexecute_size() > 0)
        setScriptsInProperties(kind, props, rest);
    return taken;
}

FileToExecute makeScript(quint32 id, bool wait, qint32 waitMinutes, const QStringList& arguments,
                         const ScriptEnvironment& environment, bool dosWindow)
{
    FileToExecute script;
    script.set_id(id);
    script.set_wait(wait);
    script.set_wait_minutes(waitMinutes);
    script.set_dos_window(dosWindow);
    for (const QString& argument : arguments)
        script.add_arguments(argument.toStdString());
    for (auto entry = environment.begin(); entry != environment.end(); ++entry) {
        auto* variable = script.add_env_variables();
        variable->set_name(entry.key().toStdString());
        variable->set_value(entry.value().toStdString());
    }
    return script;
}

QString joinedArguments(const FileToExecute& script)
{
    QStringList arguments;
    for (const std::string& argument : script.arguments())
        arguments.append(QString::fromStdString(argument));
    return arguments.join(u' ');
}

// Old devices read the two flags as numbers.
QVariantMap execEntry(quint32 id, bool wait, const QVariant& waitMinutes, const QString& args,
                      bool dosWindow)
{
    return {
        {kId, id}, {kWait, int(wait)}, {kWtn, waitMinutes}, {kArgs, args}, {kDoz, int(dosWindow)}};
}

FileToExecute scriptOfExecEntry(const QVariantMap& entry)
{
    return makeScript(entry.value(kId).toUInt(), entry.value(kWait).toBool(),
                      entry.value(kWtn).toInt(),
                      entry.value(kArgs).toString().split(u' ', Qt::SkipEmptyParts), {},
                      entry.value(kDoz).toBool());
}

// In stored order.
FileToExecuteArray legacyList(const PropertyMap& props)
{
    if (auto list = listUnder(kFilesToExecute, props))
        return std::move(*list);
    FileToExecuteArray list;
    for (const QVariant& entry : elementsOf(props.values.value(kExec)))
        *list.add_filestoexecute() = scriptOfExecEntry(entry.toMap());
    return list;
}

// What becomes of the entries of one list or map when files get new ids.
class Renumbering {
public:
    Renumbering(const QHash<quint32, quint32>& idMap, bool dropUnmapped,
                const QList<quint32>& presentIds)
        : m_idMap(idMap), m_dropUnmapped(dropUnmapped)
    {
        for (const quint32 id : presentIds) {
            if (idMap.value(id, id) != id)
                m_taken.insert(idMap.value(id));
        }
        m_changesAnything = std::any_of(presentIds.begin(), presentIds.end(),
                                        [this](quint32 id) { return newId(id) != id; });
    }

    bool changesAnything() const { return m_changesAnything; }

    // Nothing for an entry that goes: it is unmapped, or a renumbered one takes its id.
    std::optional<quint32> newId(quint32 id) const
    {
        if (const quint32 mapped = m_idMap.value(id, id); mapped != id)
            return mapped;
        if (m_taken.contains(id) || (m_dropUnmapped && !m_idMap.contains(id)))
            return std::nullopt;
        return id;
    }

    template <typename Entry>
    QMap<quint32, Entry> applyTo(const QMap<quint32, Entry>& entries) const
    {
        QMap<quint32, Entry> result;
        for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
            if (const auto id = newId(entry.key()))
                result.insert(*id, entry.value());
        }
        return result;
    }

private:
    const QHash<quint32, quint32>& m_idMap;
    bool m_dropUnmapped;
    IDSet m_taken;
    bool m_changesAnything = false;
};

bool renumberList(const QHash<quint32, quint32>& idMap, bool dropUnmapped, ScriptKind kind,
                  PropertyMap& props)
{
    const auto list = listOfKind(kind, props);
    if (!list)
        return false;
    QList<quint32> ids;
    for (const FileToExecute& entry : list->filestoexecute())
        ids.append(entry.id());
    const Renumbering renumbering(idMap, dropUnmapped, ids);
    if (!dropUnmapped && !renumbering.changesAnything())
        return false;
    FileToExecuteArray result;
    for (FileToExecute entry : list->filestoexecute()) {
        if (const auto id = renumbering.newId(entry.id())) {
            entry.set_id(*id);
            *result.add_filestoexecute() = std::move(entry);
        }
    }
    setScriptsInProperties(kind, props, result);
    return true;
}

template <typename Entry>
bool removeEntries(const IDSet& fileIds, QMap<quint32, Entry>& entries)
{
    return entries.removeIf([&](typename QMap<quint32, Entry>::iterator entry) {
        return fileIds.contains(entry.key());
    }) > 0;
}

} // namespace

QString scriptKindName(ScriptKind kind)
{
    return QString::fromLatin1(rowOf(kind).name);
}

QString scriptKindPropertyKey(ScriptKind kind)
{
    return rowOf(kind).key;
}

QString scriptKindDisplayName(ScriptKind kind)
{
    return QObject::tr(rowOf(kind).displayName);
}

const QList<ScriptKind>& allExecutionTypes()
{
    static const QList<ScriptKind> kinds = [] {
        QList<ScriptKind> withList;
        for (const KindRow& row : kKinds) {
            if (!row.key.isEmpty())
                withList.append(row.kind);
        }
        return withList;
    }();
    return kinds;
}

QString scriptPath(const PropertyMap& props, quint32 number)
{
    if (requirementsPlatform(props) == QString(kWindows))
        return fillText("/ProgramData/Zephtor/scripts/%1", number);
    return scriptsFolderPath() + QString::number(number);
}

bool usesScriptKindKeys(const PropertyMap& props)
{
    return props.values.contains(kActivationScripts);
}

bool getScriptsFromProperties(ScriptKind kind, const PropertyMap& props, FileToExecuteArray& out)
{
    auto list = listOfKind(kind, props);
    out = list ? std::move(*list) : FileToExecuteArray();
    return list.has_value();
}

void setScriptsInProperties(ScriptKind kind, PropertyMap& props, const FileToExecuteArray& scripts)
{
    if (const QLatin1StringView key = rowOf(kind).key; !key.isEmpty())
        props.values.insert(key, serializeToByteArray(scripts));
}

void getScriptsOfKind(const PropertyMap& props, FileToExecuteArray& out, ScriptKind kind)
{
    if (usesScriptKindKeys(props))
        getScriptsFromProperties(kind, props, out);
    else if (kind == Activation)
        out.MergeFrom(toList(readScriptMap(props)));
}

ScriptMap readScriptMap(const PropertyMap& props)
{
    const FileToExecuteArray list = legacyList(props);
    ScriptMap scripts;
    for (const FileToExecute& script : list.filestoexecute())
        scripts.insert(script.id(), script);
    return scripts;
}

void writeScriptMap(const ScriptMap& scripts, PropertyMap& props)
{
    if (scripts.isEmpty())
        removeLegacyScriptKeys(props);
    else
        setLegacyScripts(toList(scripts), props);
}

void removeLegacyScriptKeys(PropertyMap& props)
{
    props.values.remove(kFilesToExecute);
    props.values.remove(kExec);
}

void setLegacyScripts(const FileToExecuteArray& scripts, PropertyMap& props)
{
    QVariantList exec;
    for (const FileToExecute& script : scripts.filestoexecute())
        exec.append(execEntry(script.id(), script.wait(), script.wait_minutes(),
                              joinedArguments(script), script.dos_window()));
    props.values.insert(kFilesToExecute, serializeToByteArray(scripts));
    props.values.insert(kExec, exec);
}

void writeLegacyScript(const FileToExecute& script, PropertyMap& props)
{
    // Where one of the two forms is missing, it starts with the scripts of the other: with the new
    // one alone it would hide them.
    FileToExecuteArray list = legacyList(props);
    replaceOrAppend(list, script);
    if (!props.values.contains(kExec))
        return setLegacyScripts(list, props);
    props.values.insert(kFilesToExecute, serializeToByteArray(list));
    setLegacyExecEntry(script.id(), script.wait(), script.wait_minutes(), joinedArguments(script),
                       script.dos_window(), props);
}

void setLegacyScript(quint32 id, bool wait, qint32 waitMinutes, const QStringList& arguments,
                     const ScriptEnvironment& environment, bool dosWindow, PropertyMap& props)
{
    writeLegacyScript(makeScript(id, wait, waitMinutes, arguments, environment, dosWindow), props);
}

void setLegacyExecEntry(quint32 id, bool wait, qint32 waitMinutes, const QString& args,
                        bool dosWindow, PropertyMap& props)
{
    const QVariantMap entry = execEntry(id, wait, uint(waitMinutes), args, dosWindow);
    QVariantList exec = elementsOf(props.values.value(kExec));
    bool replaced = false;
    for (QVariant& element : exec) {
        if (element.toMap().value(kId).toUInt() == id) {
            element = entry;
            replaced = true;
        }
    }
    if (!replaced)
        exec.append(entry);
    props.values.insert(kExec, exec);
}

void findLegacyScript(quint32 fileId, const PropertyMap& props, FileToExecute& out)
{
    out.MergeFrom(readScriptMap(props).value(fileId));
}

void findScript(quint32 fileId, const PropertyMap& props, FileToExecute& out, ScriptKind kind)
{
    if (!usesScriptKindKeys(props))
        return findLegacyScript(fileId, props, out);
    const auto list = listOfKind(kind, props);
    if (const FileToExecute* entry = firstEntryOf(fileId, list))
        out.MergeFrom(*entry);
}

ScriptKind scriptKindOfFile(const PropertyMap& props, quint32 fileId)
{
    if (usesScriptKindKeys(props)) {
        for (const ScriptKind kind : allExecutionTypes()) {
            if (firstEntryOf(fileId, listOfKind(kind, props)))
                return kind;
        }
    }
    return Activation;
}

void setScript(quint32 id, bool wait, qint32 waitMinutes, const QStringList& arguments,
               const ScriptEnvironment& environment, bool dosWindow, PropertyMap& props,
               ScriptKind kind)
{
    const FileToExecute script =
        makeScript(id, wait, waitMinutes, arguments, environment, dosWindow);
    if (!usesScriptKindKeys(props))
        return writeLegacyScript(script, props);
    auto list = listOfKind(kind, props);
    if (!list)
        return;
    replaceOrAppend(*list, script);
    setScriptsInProperties(kind, props, *list);
    if (kind == Activation)
        setLegacyScripts(*list, props);
}

bool changeScriptFileId(quint32 oldId, quint32 newId, PropertyMap& props)
{
    return renumberScriptFiles({{oldId, newId}}, props, false);
}

bool renumberScriptFiles(const QHash<quint32, quint32>& idMap, PropertyMap& props,
                         bool dropUnmapped)
{
    bool changed = false;
    for (const ScriptKind kind : allExecutionTypes())
        changed |= renumberList(idMap, dropUnmapped, kind, props);

    const ScriptMap legacy = readScriptMap(props);
    const Renumbering ofLegacy(idMap, dropUnmapped, legacy.keys());
    ScriptMap renumbered = ofLegacy.applyTo(legacy);
    for (auto entry = renumbered.begin(); entry != renumbered.end(); ++entry)
        entry->set_id(entry.key());
    writeScriptMap(renumbered, props);

    EmbeddedScriptMap embedded;
    getEmbeddedScripts(props, embedded);
    const Renumbering ofEmbedded(idMap, dropUnmapped, embedded.keys());
    if (ofEmbedded.changesAnything())
        setEmbeddedScripts(props, ofEmbedded.applyTo(embedded));

    return changed || ofLegacy.changesAnything() || ofEmbedded.changesAnything();
}

bool moveScriptsOfFile(quint32 fileId, PropertyMap& from, PropertyMap& to)
{
    QMap<ScriptKind, FileToExecuteArray> moved;
    for (const ScriptKind kind : allExecutionTypes()) {
        if (auto taken = takeEntries({fileId}, kind, from); taken.filestoexecute_size() > 0)
            moved.insert(kind, taken);
    }
    std::optional<FileToExecute> legacyEntry;
    if (ScriptMap legacy = readScriptMap(from); legacy.contains(fileId)) {
        legacyEntry = legacy.take(fileId);
        writeScriptMap(legacy, from);
    }
    if (moved.isEmpty() && !legacyEntry)
        return false;

    if (usesScriptKindKeys(from) && !usesScriptKindKeys(to))
        setScriptsInProperties(Activation, to, toList(readScriptMap(to)));
    if (!usesScriptKindKeys(from) && usesScriptKindKeys(to) && legacyEntry)
        *moved[Activation].add_filestoexecute() = *legacyEntry;

    for (auto entries = moved.cbegin(); entries != moved.cend(); ++entries) {
        FileToExecuteArray list;
        // Of a damaged activation list the legacy forms still have a copy.
        if (!getScriptsFromProperties(entries.key(), to, list) && entries.key() == Activation)
            list = legacyList(to);
        list.MergeFrom(entries.value());
        setScriptsInProperties(entries.key(), to, list);
        if (entries.key() == Activation)
            setLegacyScripts(list, to);
    }
    if (legacyEntry && !moved.contains(Activation))
        writeLegacyScript(*legacyEntry, to);
    return true;
}

bool removeScriptsOfFile(quint32 fileId, PropertyMap& props)
{
    return removeScriptsOfFiles({fileId}, props);
}

bool removeScriptsOfFiles(const IDSet& fileIds, PropertyMap& props)
{
    bool changed = false;
    if (ScriptMap legacy = readScriptMap(props); removeEntries(fileIds, legacy)) {
        writeScriptMap(legacy, props);
        changed = true;
    }
    for (const ScriptKind kind : allExecutionTypes())
        changed |= takeEntries(fileIds, kind, props).filestoexecute_size() > 0;
    if (EmbeddedScriptMap embedded;
        getEmbeddedScripts(props, embedded) && removeEntries(fileIds, embedded)) {
        setEmbeddedScripts(props, embedded);
        changed = true;
    }
    return changed;
}

bool getEmbeddedScripts(const PropertyMap& props, EmbeddedScriptMap& out)
{
    constexpr const char* kIgnored = "in the script contents property. Ignoring the entry.";
    out.clear();
    const QVariant value = props.values.value(kEmbeddedScripts);
    if (value.typeId() != QMetaType::QVariantMap)
        return false;
    const QVariantMap entries = value.toMap();
    for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
        bool isId = false;
        const quint32 id = entry.key().toUInt(&isId);
        gpb_client::EmbeddedScript script;
        if (!isId)
            qDebug() << "Invalid file ID" << entry.key() << kIgnored;
        else if (entry->typeId() == QMetaType::QByteArray &&
                 readProtobufFromByteArray(script, entry->toByteArray()))
            out.insert(id, script);
        else
            qDebug() << "Invalid contents for file ID" << id << kIgnored;
    }
    return true;
}

void setEmbeddedScripts(PropertyMap& props, const EmbeddedScriptMap& scripts)
{
    QVariantMap entries;
    for (auto script = scripts.begin(); script != scripts.end(); ++script)
        entries.insert(QString::number(script.key()), serializeToByteArray(script.value()));
    props.values.insert(kEmbeddedScripts, entries);
}
