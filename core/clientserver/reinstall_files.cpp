#include "clientserver/reinstall_files.h"

#include "filesets/formats/mini_xml.h"
#include "filesets/properties/fileset_status.h"
#include "filesets/store/fileset_paths.h"
#include "filesets/store/store_files.h"
#include "messaging/message.h"
#include "rest/json.h"
#include "runtime/db/database_mgr.h"
#include "runtime/host/files.h"
#include "runtime/log_throttle.h"
#include "runtime/paths.h"

#include <QDir>
#include <QJsonArray>

#include <unistd.h>

namespace {

// A longer value can't be read back, and hides all that follow it.
constexpr qsizetype kLongestChain = 999;
// Devices ask for reinstalls too, and every request reads the whole file.
constexpr size_t kMostChains = 1000;
constexpr char kTriggering[] = "ZTServerReinstallFilesets";

// Of those who change a file. Readers need none: a file is replaced in one step.
std::mutex writersMutex;
LogThrottle refusals;

QString pathOf(ucgid_t client)
{
    return reinstallFolderPath(serverPaths().dataFolder, client);
}

QByteArray numberedKey(const char* name, int number)
{
    return name + ('-' + QByteArray::number(number));
}

QByteArray joined(const std::vector<quint32>& ids, const char* separator)
{
    QByteArrayList texts;
    for (const quint32 id : ids)
        texts.append(QByteArray::number(id));
    return texts.join(separator);
}

void store(const QString& path, const std::vector<ReinstallChain>& chains)
{
    QByteArray document;
    MiniXML::writeHeader(document);
    int chainCount = 0, idCount = 0;
    for (const ReinstallChain& chain : chains) {
        MiniXML::writeAscii(document, numberedKey("chainFsId", ++chainCount), joined(chain, " "));
        for (const quint32 id : chain)
            MiniXML::writeUInt32(document, numberedKey("fsID", ++idCount), id);
    }
    MiniXML::writeEnd(document);
    const QString draft = path + QLatin1String(".new");
    if (writeBytesToFile(document, draft) != 0 || !moveFile(draft, path))
        refusals.log(kLogFatal, "Failed to save re-install file with dependencies:: %1", path);
}

// Lists what a fileset depends on, each after its own dependencies and once for every way that
// leads to it. Ends when the list has grown too long for a chain.
template <typename Map, typename Wanted>
struct DependencyWalk {
    const Map& dependencies;
    Wanted isWanted;
    std::vector<quint32> found = {};
    IDSet path = {};
    IDSet barren = {}; // nothing is wanted below these, on whichever way they are reached

    void collectBelow(quint32 fileset)
    {
        const auto rows = dependencies.find(fileset);
        if (rows == dependencies.end() || barren.contains(fileset))
            return;
        const size_t before = found.size();
        path.insert(fileset);
        for (const auto& row : rows->second) {
            const auto id = quint32(row.resolvedRevisionId);
            if (path.contains(id) || std::ssize(found) > kLongestChain)
                continue;
            collectBelow(id);
            if (isWanted(row))
                found.push_back(id);
        }
        path.erase(fileset);
        if (found.size() == before)
            barren.insert(fileset);
    }
};

template <typename Map, typename Wanted>
void reinstallAfter(const Map& dependencies, Wanted isWanted, const char* which, ucgid_t client,
                    quint32 fileset)
{
    DependencyWalk<Map, Wanted> walk{dependencies, isWanted};
    walk.collectBelow(fileset);
    logMessage(kLogTrace,
               "[%1] Triggering fileset reinstallation for client ID: %2, fileset ID: %3, "
               "reinstall %4: %5, fileset dependencies IDs: %6",
               kTriggering, client, fileset, which, true, joined(walk.found, ", "));
    walk.found.push_back(fileset);
    writeReinstallFile(client, walk.found);
}

void reinstallAfterFailedDependencies(ucgid_t client, quint32 fileset)
{
    reinstallAfter(
        dbFilesetsGetFilesetDependenciesWithStatus(ZT::DatabaseMgr::getConnection(), client),
        [](const auto& row) { return isFilesetErrorStatus(row.lastStatus); }, "failed dependencies",
        client, fileset);
}

} // namespace

PendingReinstalls readReinstallList(ucgid_t client)
{
    const QString path = pathOf(client);
    PendingReinstalls pending;
    // Nearly every tickle finds none: that costs one system call.
    if (::access(QFile::encodeName(path), F_OK) != 0 || readWholeFile(pending.file, path) != 0)
        return pending;
    int number = 0;
    for (const QByteArray& value : MiniXML::getRawSeries(pending.file, "chainFsId-")) {
        ++number;
        ReinstallChain chain;
        for (const QByteArray& id : value.split(' ')) {
            if (!id.isEmpty())
                chain.push_back(id.toUInt());
        }
        if (chain.empty())
            logMessage(kLogWarn, "The reinstall file %1 contains an empty description for %2", path,
                       numberedKey("chainFsId", number));
        else
            pending.chains.push_back(std::move(chain));
    }
    return pending;
}

void writeReinstallFile(ucgid_t client, const ReinstallChain& chain)
{
    const auto refuse = [&](const char* why) {
        refusals.log(kLogFatal, "Fileset %1 will not be reinstalled on client %2: %3", chain.back(),
                     client, why);
    };
    if (joined(chain, " ").size() > kLongestChain)
        return refuse("it has too many dependencies");
    const QString path = pathOf(client);
    if (const QString folder = QFileInfo(path).path(); !QDir().mkpath(folder))
        logMessage(kLogInfo, "failed to create directory: %1 in %2", folder,
                   serverPaths().dataFolder);
    logMessage(kLogDebug, "about to create re-install file: %1", path);

    const std::lock_guard lock(writersMutex);
    std::vector<ReinstallChain> chains = readReinstallList(client).chains;
    std::erase_if(chains, [&](const ReinstallChain& old) { return old.back() == chain.back(); });
    if (chains.size() >= kMostChains)
        return refuse("too many others are waiting");
    chains.push_back(chain);
    store(path, chains);
}

void removeDeliveredReinstalls(ucgid_t client, const std::vector<ReinstallChain>& delivered)
{
    const std::lock_guard lock(writersMutex);
    std::vector<ReinstallChain> chains = readReinstallList(client).chains;
    for (const ReinstallChain& chain : delivered)
        std::erase(chains, chain);
    if (chains.empty())
        QFile::remove(pathOf(client));
    else
        store(pathOf(client), chains);
}

void ZTServerReinstallFilesets(ucgid_t client, quint32 fileset, bool withDependencies,
                               const FilesetDependencyMap& dependencies)
{
    if (withDependencies)
        return reinstallAfter(
            dependencies, [](const auto&) { return true; }, "dependencies", client, fileset);
    logMessage(kLogTrace,
               "[%1] Triggering fileset reinstallation for client ID: %2, fileset ID: %3, "
               "reinstall dependencies: %4",
               kTriggering, client, fileset, false);
    writeReinstallFile(client, {fileset});
}

void reinstallFilesets(const msg::Message& message)
{
    std::optional<FilesetDependencyMap> dependencies; // read once, and only when needed
    const QJsonArray requests = jsonObjectFromBytes(message.data).value("requests").toArray();
    for (const QJsonValue& request : requests) {
        const qint64 client = request["client_id"].toInteger();
        const double number = request["fileset_id"].toDouble();
        if (client <= 0 || number < 1 || number > std::numeric_limits<quint32>::max()) {
            logMessage(kLogFatal,
                       "[%1] Invalid client ID: %2 or fileset ID: %3, fileset reinstallation will "
                       "not be triggered",
                       __func__, client, QString::number(std::trunc(number), 'f', 0));
            continue;
        }
        const auto fileset = quint32(number);
        const bool withAll = request["reinstall_dependencies"].toBool();
        const bool withFailed = request["reinstall_failed_dependencies"].toBool();
        logMessage(kLogTrace,
                   "[%1] Notification trigger for fileset reinstallation for client ID: %2, "
                   "fileset ID: %3, reinstall dependencies: %4, reinstall failed dependencies: %5",
                   __func__, client, fileset, withAll, withFailed);
        if (withFailed) {
            reinstallAfterFailedDependencies(client, fileset);
        } else if (withAll) {
            if (!dependencies)
                dependencies =
                    dbFilesetsGetAllFilesetDependencies(ZT::DatabaseMgr::getConnection());
            ZTServerReinstallFilesets(client, fileset, true, *dependencies);
        } else {
            ZTServerReinstallFilesets(client, fileset, false, {});
        }
    }
}
