// The admin server's link to the companion web application: who is where, and what happens when the
// application comes up or goes down.
#pragma once

#include "runtime/db/connection.h"

class ZTServerApplication;

// Called once, on the main thread.
void setupWebServiceLink(ZTServerApplication& application,
                         const ZT::DatabaseConnectionPtr& connection);

// Tells the web application which machine this is, and waits for its answer. From any thread.
void syncFingerprint();
