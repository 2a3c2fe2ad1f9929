// Any bytes as a container of revision 12: they are read, or refused with ContainerError.
#include "filesets/store/container_reader.h"
#include "runtime/log.h"

#include <sys/mman.h>
#include <unistd.h>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    setLogLevel(0);
    // One file in memory serves all inputs, so it is emptied before each: the tail of a longer
    // input would otherwise remain.
    static const int file = memfd_create("container", 0);
    if (ftruncate(file, 0) != 0 || pwrite(file, data, size, 0) != ssize_t(size))
        abort();
    FilesetContainerDescriptor container{12, fillText("/proc/self/fd/%1", file)};
    try {
        // Properties can't be longer than the input, and every listed file needs at least one
        // whole record.
        if (size_t(readFilesetContainerProperties(container).size()) > size ||
            readFilesetContainerFiles(container).entries.size() >
                size / sizeof(FilesetContainerFileRecord))
            abort();
    } catch (const ContainerError& error) {
        // The file is always there, so failing to open it would mean that nothing was tested.
        if (error.kind() == ContainerError::CannotOpen)
            abort();
    }
    return 0;
}
