// Computers that have logged on without being clients, until a cycle has judged them. Any thread
// may call.
//
// Each may become a row, so no machine brings many at once, nor do the boosters: the others are
// taken up at a later logon.
#pragma once

#include "admindb/clients/client_identity.h"

#include <mutex>
#include <unordered_map>
#include <vector>

struct Newcomer : MachineClaim {
    bool isSpokenFor = false; // by a booster
    // Its certificate is another machine's: it can only be a conflict with the client that this was
    // issued to.
    bool hasForeignCertificate = false;
    bool hasLoggedOn = true; // not only been found in the database

    quint64 place = 0; // in the queue
};

class NewcomerQueue {
public:
    // One of the same name gives its place to a device that has logged on. False when there is no
    // room, or no computer can be called so.
    bool add(Newcomer newcomer);
    // At most `most`, those first that have waited longest.
    std::vector<Newcomer> take(size_t most);
    // What a cycle couldn't write is next again, unless it has come back since.
    void giveBack(std::vector<Newcomer> newcomers);

private:
    int& countOf(const Newcomer& newcomer);

    std::mutex m_mutex;
    std::unordered_map<QString, Newcomer> m_byName;    // in lower case
    std::unordered_map<QString, int> m_countOfMachine; // those of all boosters under no machine id
    quint64 m_lastPlace = 0;
};
