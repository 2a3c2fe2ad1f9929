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
#include "runtime/process/action_dispatcher.h"

#include <QDir>
#include <QJsonArray>
#include <QRegularExpression>

#include <mutex>
#include <unordered_map>
#include <unordered_set>

namespace {

// A longer value can't be read back, and hides all that follow it.
constexpr qsizetype kLongestChain = 999;
// Of one client. Devices ask for reinstalls too, and every answer has all of them.
constexpr size_t kMostChains = 1000;
constexpr size_t kMostFilesets = 4000;
constexpr std::chrono::seconds kLongestWrite(10); // at the process's end
constexpr char kTriggering[] = "ZTServerReinstallFilesets";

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

std::vector<ReinstallChain> readChains(const QString& path)
{
    std::vector<ReinstallChain> chains;
    QByteArray document;
    if (readWholeFile(document, path) != 0)
        return chains;
    int number = 0;
    for (const QByteArray& value : MiniXML::getRawSeries(document, "chainFsId-")) {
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
            chains.push_back(std::move(chain));
    }
    return chains;
}

void writeChains(const QString& path, const std::vector<ReinstallChain>& chains)
{
    if (chains.empty()) {
        QFile::remove(path);
        return;
    }
    if (const QString folder = QFileInfo(path).path(); !QDir().mkpath(folder))
        logMessage(kLogInfo, "failed to create directory: %1 in %2", folder,
                   serverPaths().dataFolder);
    logMessage(kLogDebug, "about to create re-install file: %1", path);
    const QString draft = path + QLatin1String(".new");
    if (writeBytesToFile(reinstallDocument(chains).chopped(1), draft) != 0 ||
        !moveFile(draft, path))
        refusals.log(kLogFatal, "Failed to save re-install file with dependencies:: %1", path);
}

class WaitingReinstalls {
public:
    void load()
    {
        const QFileInfo folder(QFileInfo(pathOf(0)).path());
        static const QRegularExpression pattern("^ZT(\\d+)FR$");
        const std::lock_guard lock(m_mutex);
        for (const QString& name : QDir(folder.filePath()).entryList(QDir::Files)) {
            const ucgid_t client = pattern.match(name).captured(1).toULongLong();
            if (client == 0)
                continue;
            if (std::vector<ReinstallChain> chains = readChains(pathOf(client)); !chains.empty())
                m_chains[client] = std::move(chains);
        }
    }

    std::vector<ReinstallChain> of(ucgid_t client) const
    {
        const std::lock_guard lock(m_mutex);
        const auto found = m_chains.find(client);
        return found == m_chains.end() ? std::vector<ReinstallChain>() : found->second;
    }

    // `change` returns whether it has changed the chains.
    template <typename Change>
    void change(ucgid_t client, Change change)
    {
        const std::lock_guard lock(m_mutex);
        const auto entry = m_chains.try_emplace(client).first;
        const bool hasChanged = change(entry->second);
        if (entry->second.empty())
            m_chains.erase(entry);
        if (hasChanged && m_unsaved.insert(client).second)
            m_writer.dispatch(0, [this, client] { save(client); });
    }

    void waitForWriter()
    {
        if (!m_writer.waitForEarlier(0, kLongestWrite))
            logMessage(kLogFatal, "The latest re-install files could not be written");
    }

private:
    void save(ucgid_t client)
    {
        std::unique_lock lock(m_mutex);
        m_unsaved.erase(client); // before the copy: a later change is written again
        lock.unlock();
        writeChains(pathOf(client), of(client));
    }

    mutable std::mutex m_mutex;
    std::unordered_map<ucgid_t, std::vector<ReinstallChain>> m_chains;
    std::unordered_set<ucgid_t> m_unsaved;
    ZT::ActionDispatcher m_writer{"reinstalls", 1}; // two writers of a file could cross
};

// Kept until the process is gone: a peer may confirm its answer late.
WaitingReinstalls& reinstalls()
{
    static auto* const value = new WaitingReinstalls;
    return *value;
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
            if (path.contains(id) || std::ssize(found) > kLongestChain ||
                std::ssize(path) > kLongestChain) // further down the stack would end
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
    addReinstall(client, walk.found);
}

void reinstallAfterFailedDependencies(ucgid_t client, quint32 fileset)
{
    reinstallAfter(
        dbFilesetsGetFilesetDependenciesWithStatus(ZT::DatabaseMgr::getConnection(), client),
        [](const auto& row) { return isFilesetErrorStatus(row.lastStatus); }, "failed dependencies",
        client, fileset);
}

} // namespace

void loadReinstalls()
{
    reinstalls().load();
}

void saveReinstalls()
{
    reinstalls().waitForWriter();
}

std::vector<ReinstallChain> waitingReinstalls(ucgid_t client)
{
    return reinstalls().of(client);
}

QByteArray reinstallDocument(const std::vector<ReinstallChain>& chains)
{
    QByteArray document;
    if (chains.empty())
        return document;
    MiniXML::writeHeader(document);
    int chainCount = 0, idCount = 0;
    for (const ReinstallChain& chain : chains) {
        MiniXML::writeAscii(document, numberedKey("chainFsId", ++chainCount), joined(chain, " "));
        for (const quint32 id : chain)
            MiniXML::writeUInt32(document, numberedKey("fsID", ++idCount), id);
    }
    MiniXML::writeEnd(document);
    return document + '\0';
}

void addReinstall(ucgid_t client, const ReinstallChain& chain)
{
    const char* refusal = nullptr;
    if (joined(chain, " ").size() > kLongestChain)
        refusal = "it has too many dependencies";
    else
        reinstalls().change(client, [&](std::vector<ReinstallChain>& chains) {
            if (!chains.empty() && chains.back() == chain)
                return false;
            std::erase_if(chains, [&](auto& old) { return old.back() == chain.back(); });
            size_t filesets = chain.size();
            for (const ReinstallChain& other : chains)
                filesets += other.size();
            if (chains.size() < kMostChains && filesets <= kMostFilesets)
                chains.push_back(chain);
            else
                refusal = "too many others are waiting";
            return true;
        });
    if (refusal)
        refusals.log(kLogFatal, "Fileset %1 will not be reinstalled on client %2: %3", chain.back(),
                     client, refusal);
}

void removeDeliveredReinstalls(ucgid_t client, const std::vector<ReinstallChain>& delivered)
{
    reinstalls().change(client, [&](std::vector<ReinstallChain>& chains) {
        size_t removed = 0;
        for (const ReinstallChain& chain : delivered)
            removed += std::erase(chains, chain);
        return removed > 0;
    });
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
    addReinstall(client, {fileset});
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
