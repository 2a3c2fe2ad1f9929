#include "clientserver/handlers/file_info.h"

#include "clientserver/file_server/stored_files.h"
#include "runtime/log_throttle.h"

bool ZTServerHandleFileInfoRequest(const BoosterRequest& request, RequestChannel& channel)
{
    const StoredFile file{request.param1, request.param2, request.subType};
    BoosterReply reply(request);
    if (const std::optional<quint64> size = getFilesetFileSize(file)) {
        reply.setSize(*size);
    } else {
        static LogThrottle throttle;
        throttle.log(kLogFatal, "Client: %1  requested file: %2 (version %3) %4 not found",
                     channel.peerAddress().toString(), file.id, file.version, file.fork);
        nameAsMissing(reply, file);
    }
    return channel.write(reply);
}
