// Any bytes as what a console without a session sends on a connection, TLS aside: the frames are
// read and checked as in the server, up to where a handler would need the database. Nothing but the
// two steps of a logon passes, and what is not permitted ends the connection.

#include "adminserver/request_table.h"
#include "runtime/log.h"
#include "transport/ssl_socket.h"

#include <QCoreApplication>
#include <QScopeGuard>

#include <csignal>
#include <cstdlib>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr size_t kMostBytes = 32 << 10; // they must fit into the socket before anybody reads

void check(ZT::AdminRequestData& request)
{
    const AdminRequestKind& kind = adminRequestKind(request.code());
    if (kind.code != request.code() || adminRequestDescription(request.code()).isEmpty())
        std::abort();
    collectRequestObjects(request.request, kind.objects, request.changePacket);

    const bool isLogon = request.code() == gpb_server::ZTS_ADMIN_REQUEST_PRE_LOGON_INFO ||
                         request.code() == gpb_server::ZTS_ADMIN_REQUEST_LOGON;
    if (!isLogon && request.hasValidSession())
        std::abort();
    if (request.isRequestPermitted())
        return;
    request.performRequestProcessingOnThread();
    if (request.reply.result() != admin_result::kPermissionDenied || request.socket()->isOpen())
        std::abort();
}

} // namespace

extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv)
{
    static const auto* const application = new QCoreApplication(*argc, *argv);
    Q_UNUSED(application);
    setLogLevel(0);
    signal(SIGPIPE, SIG_IGN);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    size = std::min(size, kMostBytes);
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0)
        std::abort();
    const auto closeConsole = qScopeGuard([&] { close(ends[0]); });
    ZT::SslSocket socket(ZT::SslSocketMode::Usual, false, true);
    if (write(ends[0], data, size) != ssize_t(size) || shutdown(ends[0], SHUT_WR) != 0 ||
        !socket.setSocketDescriptor(ends[1]))
        std::abort();

    while (socket.isOpen()) {
        ZT::AdminRequestData request(&socket);
        if (!request.readRequest())
            break;
        request.prepareForScheduling();
        check(request);
    }
    return 0;
}
