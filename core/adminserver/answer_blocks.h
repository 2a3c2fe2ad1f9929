// Two blocks that several answers carry: what the server says of itself, and its preferences.
#pragma once

#include "runtime/db/connection.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

void fillServerStatus(gpb_server::ServerStatus& status);

// All that administrators can set, with every password in plain text: what is changed is saved from
// here. Whoever may not change it gets the block through blankPasswords().
void fillPreferencesAnswer(const ZT::DatabaseConnectionPtr& connection,
                           gpb_server::Preferences& preferences);
// Required fields stay, empty.
void blankPasswords(gpb_server::Preferences& preferences);
