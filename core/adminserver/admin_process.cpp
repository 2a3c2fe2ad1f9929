#include "adminserver/admin_process.h"

#include "adminserver/admin_timer.h"
#include "clientserver/server_application.h"
#include "runtime/crash_handler.h"
#include "runtime/log.h"
#include "runtime/process_guard.h"
#include "runtime/version.h"

bool adminProcessMain(ZTServerApplication&, msg::nats::MessagingController&)
{
    installAdminSignalHandlers();
    ignoreSigPipe();
    setupCrashHandlers();
    logMessage(kLogDebug, "Zephtor Server revision: %1", currentVersionInfo().revision);
    AdminTimer::instance().start();
    return true;
}

void adminProcessQuit()
{
    AdminTimer::instance().stop();
    QCoreApplication::quit();
}
