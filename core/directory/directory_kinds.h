// The kinds of directory server: where each keeps its groups, computers, users and memberships.
#pragma once

#include <QString>

class ExtractTable;
class LDAPConnection;
struct DirectoryKind;

// Of a gpb_server::LDAPServerType; null for any other number.
const DirectoryKind* directoryKind(int serverType);
QString directoryKindName(const DirectoryKind& kind);       // as the dashboard knows it
QString directoryExtractionName(const DirectoryKind& kind); // as the log knows it

// Merges all that lies below the connection's search base. A search that fails throws `ldap_error`:
// the table is of no use then, since what it lacks would count as gone from the directory.
void extractDataUsingConnection(const DirectoryKind& kind, LDAPConnection& connection,
                                ExtractTable& table);
