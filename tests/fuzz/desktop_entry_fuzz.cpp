// Any bytes as a desktop entry, which every user of a device can write and root then reads.

#include "agent/inventory/desktop_entry.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const DesktopEntry entry =
        parseDesktopEntry(QByteArray(reinterpret_cast<const char*>(data), qsizetype(size)));
    isLauncherProgram(execProgramPath(entry.exec));
    return 0;
}
