// The admin server process: what `ztxserver -a` runs once the program has started.
#pragma once

#include <QCoreApplication>

// False when the process can't serve; the program then ends.
[[nodiscard]] bool adminProcessMain(QCoreApplication& application);

// Ends the process in order.
void adminProcessQuit();
