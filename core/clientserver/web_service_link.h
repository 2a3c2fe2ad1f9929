// The admin server's link to the companion web application: who is where, and what happens when the
// application comes up or goes down.
#pragma once

#include "runtime/db/connection.h"

#include <functional>

class ZTServerApplication;

// Called once, on the main thread. `onLocksLeft` is called there when the locks of an earlier life
// of this process couldn't be removed; by then others may have taken some.
void setupWebServiceLink(ZTServerApplication& application,
                         const ZT::DatabaseConnectionPtr& connection,
                         const std::function<void()>& onLocksLeft);

// Tells the web application which machine this is, and waits for its answer. From any thread.
void syncFingerprint();
