// The web application reverts the model. Then the admin server removes the uploads that this has
// undone, which the next update would publish, and forgets what it had written into the model.
//
// A note beside the uploads tells that there may be something to do. It outlives the process.
#pragma once

struct NetworkReply;

// Answers when the revert is done, up to two hours later, and has followed up a successful one
// then.
NetworkReply revertModel(bool force);

// For whoever had the model reverted without the admin server.
void noteModelRevert();

// Does nothing without a note, and leaves it while anybody updates or reverts the model. Any thread
// may call.
void followUpModelRevert();
