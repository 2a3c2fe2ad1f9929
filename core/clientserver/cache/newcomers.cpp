/*
 * Keeps waiting computers under one mutex, at most one per lower-case name, with a count per
 * machine that has to change along with the entries. The map has no order, so each entry carries
 * its place: take sorts by it and puts back what is too much, and giveBack returns entries with
 * their old places.
 */
#include "clientserver/cache/newcomers.h"

#include <algorithm>

namespace {

constexpr int kMostOfMachine = 8; // copies of it bring several names
constexpr int kMostOfBoosters = 500;
constexpr qsizetype kLongestText = 500; // the database's indexes refuse very long ones

} // namespace

// The caller holds the mutex. A machine that isn't counted yet starts at 0.
int& NewcomerQueue::countOf(const Newcomer& newcomer)
{
    return m_countOfMachine[newcomer.isSpokenFor ? QString() : newcomer.report.machineId];
}

bool NewcomerQueue::add(Newcomer newcomer)
{
    // A text ends there in the database, where two names may not become one.
    QString& name = newcomer.report.name;
    name = name.section(QChar::Null, 0, 0);
    if (name.isEmpty() || std::max({name.size(), newcomer.report.machineId.size(),
                                    newcomer.report.serialOrMac.size()}) > kLongestText)
        return false;
    const std::lock_guard lock(m_mutex);
    const auto [waiting, isNew] = m_byName.try_emplace(name.toLower());
    if (isNew) {
        // With 8 names waiting, a ninth of the same machine is refused, and the entry just made
        // for it goes again. Devices found in the database are counted but not refused.
        if (newcomer.hasLoggedOn &&
            countOf(newcomer) >= (newcomer.isSpokenFor ? kMostOfBoosters : kMostOfMachine)) {
            m_byName.erase(waiting);
            return false;
        }
        newcomer.place = ++m_lastPlace;
    } else {
        if (!newcomer.hasLoggedOn)
            return false;
        // The earlier entry may have been counted under another machine id, so its count is
        // lowered before it is overwritten.
        --countOf(waiting->second);
        newcomer.place = waiting->second.place;
    }
    ++countOf(newcomer);
    waiting->second = std::move(newcomer);
    return true;
}

std::vector<Newcomer> NewcomerQueue::take(size_t most)
{
    const std::lock_guard lock(m_mutex);
    std::vector<Newcomer> taken;
    taken.reserve(m_byName.size());
    for (auto& [name, newcomer] : m_byName)
        taken.push_back(std::move(newcomer));
    m_byName.clear();
    m_countOfMachine.clear();
    std::ranges::sort(taken, {}, &Newcomer::place);
    for (size_t left = most; left < taken.size(); ++left) {
        // The count and the key are read from the report, so both come before the move.
        ++countOf(taken[left]);
        const QString name = taken[left].report.name.toLower();
        m_byName.emplace(name, std::move(taken[left]));
    }
    taken.resize(std::min(most, taken.size()));
    return taken;
}

void NewcomerQueue::giveBack(std::vector<Newcomer> newcomers)
{
    const std::lock_guard lock(m_mutex);
    for (Newcomer& newcomer : newcomers) {
        const QString name = newcomer.report.name.toLower();
        if (m_byName.contains(name))
            continue;
        ++countOf(newcomer);
        m_byName.emplace(name, std::move(newcomer));
    }
}
