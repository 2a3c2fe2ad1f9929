// Whether devices that aren't clients are new, or resemble a client by their name, their machine id
// or their serial. Clients are compared by the names that they have in the tree, published or not;
// one whose item is gone is none.
#pragma once

#include "clientserver/cache/newcomers.h"
#include "runtime/db/connection.h"

#include <deque>
#include <span>

struct NewcomerVerdict {
    enum Kind {
        New,
        Known, // a client that gets in at a later logon, or one that nobody is to see
        Conflict,
    };

    Kind kind = New;
    bool canJoin = false; // a new one: nothing in the tree has its name or its serial
    quint32 otherRow = 0; // a conflict: the other client's row, when it is part of the model
    // A conflict: unless it is a third client itself, or the other is archived and has its name.
    bool mayReplaceOther = false;
};

class NewcomerChecks {
public:
    // Reads what the tree has in common with any of these. `clients` stays the caller's.
    NewcomerChecks(const ZT::DatabaseConnectionPtr& connection, const CachedClients& clients,
                   std::span<const Newcomer> newcomers);

    NewcomerVerdict judge(const Newcomer& newcomer) const;
    // It joins the model: those that are judged after it are compared with it as well.
    void noteJoining(const ClientReport& newcomer);

private:
    struct Item {
        int type = 0;
        QString name;
        bool isArchived = false;
    };
    using Rows = std::unordered_map<QString, std::vector<const DB_User*>>;

    void findRows(std::span<const Newcomer> newcomers);
    void readItems(const ZT::DatabaseConnectionPtr& connection,
                   std::span<const Newcomer> newcomers);
    // The oldest whose item exists; null without one.
    const DB_User* firstIn(const Rows& rows, const QString& key) const;
    const DB_User* clientOf(ucgid_t item) const;
    const QString& nameOf(const DB_User& client) const;
    bool isArchived(const DB_User& client) const; // published or not
    bool isAwaited(const ClientReport& newcomer) const;
    NewcomerVerdict compareWithNamesake(const Newcomer& newcomer, const DB_User& client) const;
    NewcomerVerdict conflictWith(const Newcomer& newcomer, const DB_User& client) const;

    const CachedClients& m_clients;
    Rows m_byMachineId;
    Rows m_bySerial; // in their comparable form
    std::unordered_map<ucgid_t, Item> m_items;
    std::unordered_map<QString, ucgid_t> m_itemsByName; // in lower case
    std::unordered_set<QString> m_itemSerials;          // in lower case
    std::deque<DB_User> m_joining;                      // without ids
};
