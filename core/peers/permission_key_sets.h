// The rights of the web application's users, by the area that they belong to. A key is compared
// exactly.
#pragma once

#include <QHashFunctions>
#include <QString>

#include <unordered_set>

using PermissionKeys = std::unordered_set<QString>;

// The union of the areas below. Like theirs, its set is built on the first call and lives until
// the static objects are destroyed, so the destructor of another static object shouldn't count on
// it.
const PermissionKeys& allPermissionKeys();

// A new area needs its declaration here, its definition, and a place in the list that
// allPermissionKeys() goes through.
const PermissionKeys& activationLockPermissionKeys();
const PermissionKeys& associationsPermissionKeys();
const PermissionKeys& boostersPermissionKeys();
const PermissionKeys& chromePermissionKeys();
const PermissionKeys& classroomPermissionKeys();
const PermissionKeys& clientsPermissionKeys();
const PermissionKeys& customFieldsPermissionKeys();
const PermissionKeys& dashboardPermissionKeys();
const PermissionKeys& depPermissionKeys();
const PermissionKeys& filesetsPermissionKeys();
const PermissionKeys& firmwarePasswordRecoveryLockPermissionKeys();
const PermissionKeys& fullDiskEncryptionPermissionKeys();
const PermissionKeys& generalPermissionKeys();
const PermissionKeys& preferencesPermissionKeys();
const PermissionKeys& serverPermissionKeys();
const PermissionKeys& softwareUpdatePermissionKeys();
const PermissionKeys& teamviewerPermissionKeys();
const PermissionKeys& usersPermissionKeys();
