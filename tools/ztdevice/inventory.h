// `ztdevice inventory`: what a device's agent would report about this machine.
#pragma once

#include <QByteArray>

QByteArray inventoryAsJson();
