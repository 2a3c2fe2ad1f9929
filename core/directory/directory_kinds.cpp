#include "directory/directory_kinds.h"

#include "directory/extract_table.h"
#include "directory/ldap_connection.h"
#include "runtime/log.h"

#include <QRegularExpression>

#include <deque>

namespace {

// Each name is the first of these attributes that the entry has.
struct Objects {
    const char* filter;
    QStringList prettyName;
    QStringList uidPart = {};
    const char* ignoredName = nullptr;
};

struct Reading {
    const DirectoryKind& kind;
    LDAPConnection& connection;
    ExtractTable& table;
};

} // namespace

struct DirectoryKind {
    const char* name;
    const char* extractionName;
    int pageSize;
    Objects groups, computers, users;
    const char* membershipFilter;
    const char* memberAttribute;
    void (*findMembers)(const Reading&);
    bool computersEndInDollar = false;
};

namespace {

constexpr int kPageSize = 1000;

QString firstOf(const KeyValues& attributes, const QStringList& names)
{
    for (const QString& name : names) {
        if (QString value = firstValue(attributes, name); !value.isEmpty())
            return value;
    }
    return {};
}

LDAPSearch wholeTree(const Reading& reading, const char* name, const QString& filter,
                     const QStringList& attributes)
{
    return {name,
            reading.connection.searchBase(),
            LDAPSearch::Subtree,
            filter,
            attributes,
            reading.kind.pageSize};
}

void findAndMerge(const Reading& reading, const char* name, const Objects& objects,
                  LDAPExtractionType type)
{
    QStringList attributes = objects.uidPart + objects.prettyName;
    attributes.removeDuplicates();
    const qint64 count = reading.connection.search(
        wholeTree(reading, name, objects.filter, attributes), [&](LDAPEntry&& entry) {
            const QString prettyName = firstOf(entry.attributes, objects.prettyName);
            if (!objects.ignoredName || prettyName != QLatin1String(objects.ignoredName))
                reading.table.mergeObject(entry.dn, type,
                                          firstOf(entry.attributes, objects.uidPart), prettyName);
        });
    logMessage(kLogInfo, "%1 found: %2 items", name, count);
}

// A server that cuts a long list calls the piece "member;range=0-1499", and the last one
// "member;range=3000-*". This is the first value of the next piece, or 0 when there is none.
qint64 startOfNextRange(const QString& attribute, qsizetype count)
{
    static const QRegularExpression range(QStringLiteral(";range=(\\d+)-(\\d+)"),
                                          QRegularExpression::CaseInsensitiveOption);
    const QRegularExpressionMatch match = range.match(attribute);
    const qint64 low = match.captured(1).toUInt(), high = match.captured(2).toUInt();
    return match.hasMatch() && count == high - low + 1 ? high + 1 : 0;
}

void findMembersByDN(const Reading& reading)
{
    struct Request {
        LDAPSearch search;
        qint64 start; // of the range that it asks for
    };
    const QString member = reading.kind.memberAttribute;
    std::deque<Request> requests{
        {wholeTree(reading, "findGroupMemberID", reading.kind.membershipFilter, {member}), 0}};

    for (; !requests.empty(); requests.pop_front()) {
        const Request& request = requests.front();
        reading.connection.search(request.search, [&](LDAPEntry&& entry) {
            const auto found = entry.attributes.lower_bound(member);
            if (found == entry.attributes.end() ||
                !found->first.startsWith(member, Qt::CaseInsensitive))
                return;
            const auto& [attribute, values] = *found;
            reading.table.mergeMembers(entry.dn, values);

            const qint64 start = startOfNextRange(attribute, values.size());
            if (start == 0)
                return;
            if (start <= request.start)
                throw ldap_error("the server repeats the members of " + entry.dn.toUtf8());
            LDAPSearch rest = request.search;
            rest.base = entry.dn;
            rest.scope = LDAPSearch::BaseOnly;
            rest.attributes = {
                fillText("%1;range=%2-%3", member, start, start + values.size() - 1)};
            requests.push_back({rest, start});
        });
    }
}

// Empty unless exactly one entry fits.
QString findOnlyEntry(const Reading& reading, const QString& filter)
{
    QString dn;
    const qint64 count =
        reading.connection.search(wholeTree(reading, "find member by GUID", filter, {"1.1"}),
                                  [&](LDAPEntry&& entry) { dn = entry.dn; });
    return count == 1 ? dn : QString();
}

void findMembersByGuid(const Reading& reading)
{
    const std::pair<QString, const char*> lists[] = {
        {reading.kind.memberAttribute, "(objectclass=apple-user)(objectclass=apple-computer)"},
        {"apple-group-nestedgroup",
         "(objectclass=apple-group)(objectclass=apple-computer-list-groups)"},
    };
    std::vector<LDAPEntry> groups;
    reading.connection.search(wholeTree(reading, "findAppleGroupMemberID",
                                        reading.kind.membershipFilter,
                                        {lists[0].first, lists[1].first}),
                              [&](LDAPEntry&& group) { groups.push_back(std::move(group)); });

    QHash<QString, QString> answers; // by filter: most people are in several groups
    for (const LDAPEntry& group : groups) {
        if (!reading.table.hasRow(group.dn))
            continue;
        QStringList members;
        for (const auto& [attribute, classes] : lists) {
            for (const QString& guid : allValues(group.attributes, attribute)) {
                const QString filter =
                    fillText("(&(|%1)(apple-generateduid=%2))", classes, escapeFilterValue(guid));
                if (!answers.contains(filter))
                    answers.insert(filter, findOnlyEntry(reading, filter));
                if (const QString dn = answers.value(filter); !dn.isEmpty())
                    members.append(dn);
            }
        }
        reading.table.mergeMembers(group.dn, members);
    }
    logMessage(kLogDebug, "findAppleGroupMemberID found: %1 items", groups.size());
}

} // namespace

const DirectoryKind* directoryKind(int serverType)
{
    // In the order of gpb_server::LDAPServerType.
    static const DirectoryKind kinds[] = {
        {.name = "ActiveDirectory",
         .extractionName = "ActiveDirectoryExtraction",
         .pageSize = kPageSize,
         .groups = {"(objectclass=group)", {"cn"}},
         .computers = {"(objectclass=computer)", {"cn"}},
         .users = {"(&(objectclass=user)(!(objectclass=computer)))",
                   {"displayName", "sAMAccountName"},
                   {"sAMAccountName"}},
         .membershipFilter = "(|(objectclass=group)(objectclass=computer))",
         .memberAttribute = "member",
         .findMembers = findMembersByDN},
        {.name = "OpenDirectory",
         .extractionName = "OpenLDAPMacExtraction",
         .pageSize = 0,
         .groups = {"(|(objectclass=apple-group)(objectclass=posixGroup))",
                    {"apple-group-realname"}},
         .computers = {"(objectclass=apple-computer)", {"apple-realname"}, {}, "localhost$"},
         .users = {"(objectclass=posixAccount)", {"cn"}, {"uid"}},
         .membershipFilter = "(objectclass=apple-group)",
         .memberAttribute = "apple-group-memberguid",
         .findMembers = findMembersByGuid,
         .computersEndInDollar = true},
        {.name = "EDirectory",
         .extractionName = "EDirectoryExtraction",
         .pageSize = kPageSize,
         .groups = {"(objectclass=group)", {"cn"}},
         .computers = {"(objectclass=computer)", {"cn"}},
         .users = {"(&(objectclass=person)(!(objectclass=computer)))", {"uid"}, {"uid", "cn"}},
         .membershipFilter = "(|(objectclass=group)(objectclass=groupofnames)"
                             "(objectclass=groupofuniquenames)(objectclass=organizationalunit))",
         .memberAttribute = "member",
         .findMembers = findMembersByDN},
        {.name = "SambaLDAP",
         .extractionName = "SambaExtraction",
         .pageSize = kPageSize,
         .groups = {"(objectclass=posixGroup)", {"cn"}},
         .computers = {"(&(objectclass=person)(!(objectclass=organizationalPerson)))", {"cn"}},
         .users = {"(objectclass=organizationalPerson)", {"sn", "uid"}, {"uid"}},
         .membershipFilter = "(objectclass=posixGroup)",
         .memberAttribute = "memberUid",
         .findMembers = findMembersByDN},
    };
    return size_t(serverType) < std::size(kinds) ? &kinds[serverType] : nullptr;
}

QString directoryKindName(const DirectoryKind& kind)
{
    return kind.name;
}

QString directoryExtractionName(const DirectoryKind& kind)
{
    return kind.extractionName;
}

void extractDataUsingConnection(const DirectoryKind& kind, LDAPConnection& connection,
                                ExtractTable& table)
{
    const Reading reading{kind, connection, table};
    logMessage(kLogInfo, "[%1] Extracting Groups info...", __func__);
    findAndMerge(reading, "findAndMergeGroups", kind.groups, LDAPExtractionType::Group);
    logMessage(kLogInfo, "[%1] Extracting Computers info...", __func__);
    findAndMerge(reading, "findAndMergeComputers", kind.computers, LDAPExtractionType::Computer);
    logMessage(kLogInfo, "[%1] Extracting Users info...", __func__);
    findAndMerge(reading, "findAndMergeUsers", kind.users, LDAPExtractionType::User);
    logMessage(kLogInfo, "[%1] Extracting Group Membership info...", __func__);
    kind.findMembers(reading);
    if (kind.computersEndInDollar)
        table.removeDollarFromPrettyNameForComputers();
    logMessage(kLogInfo, "[%1] DONE", __func__);
}
