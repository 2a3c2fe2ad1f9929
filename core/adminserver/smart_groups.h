// The admin server's smart groups: all that it watches to keep their clones up to date.
#pragma once

class SmartFilterRebuild;

namespace msg::nats {
class MessagingController;
}

// On the main thread, with the database open.
void startSmartGroups(msg::nats::MessagingController& controller);
// Doesn't wait for the inventory; what a pass has found so far is dropped.
void stopSmartGroups();

// From any thread.
SmartFilterRebuild& smartFilterRebuild();
// From the start of a pass until its results have been merged.
bool isSmartGroupRebuildPending();
