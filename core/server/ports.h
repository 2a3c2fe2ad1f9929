// The ports of the server: all follow from the base port, which the port file and then the settings
// may move. Read on the main thread; any thread may ask.
#pragma once

#include <QtGlobal>

void readServerPorts();

quint16 serverBasePort();   // announced over DNS-SD
quint16 adminPort();        // administrators' consoles
quint16 clientServerPort(); // devices: base + 2
quint16 highPriorityPort(); // devices, without the cap on connections: base + 4
