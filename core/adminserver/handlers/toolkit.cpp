/*
 * Helps handlers to send files, copy enrolment settings and format file modes. answerWithFile only
 * registers its work: a deferred action later has the request answered by a closure, which writes
 * the reply, the head and then the file in pieces.
 */
#include "adminserver/handlers/toolkit.h"

#include "runtime/text/text_forms.h"
#include "transport/frame.h"
#include "transport/ssl_socket.h"

namespace {

constexpr qint64 kPieceSize = 256 << 10;

bool sendFile(QFile& file, qint64 size, ZT::SslSocket& socket)
{
    // When each read fills the buffer, a file of 600 KiB goes out as 256, 256 and 88 KiB.
    QByteArray piece(std::min(size, kPieceSize), Qt::Uninitialized);
    while (size > 0) {
        const qint64 count = file.read(piece.data(), std::min(size, kPieceSize));
        // A file that ends before `size` bytes is a failure too, because the receiver counts on
        // exactly that many.
        if (count <= 0 || socket.writeRawData(piece.constData(), count) != count)
            return false;
        size -= count;
    }
    return true;
}

} // namespace

gpb_server::Preferences takeAutoAddSettings(gpb_server::Preferences target,
                                            const gpb_server::Preferences& source)
{
    // Cleared first, so that a group which the source leaves unset doesn't keep its old value.
    target.clear_auto_add_new_desktop_clients();
    if (source.has_auto_add_new_desktop_clients())
        target.set_auto_add_new_desktop_clients(source.auto_add_new_desktop_clients());
    target.clear_auto_add_new_mobile_clients();
    if (source.has_auto_add_new_mobile_clients())
        target.set_auto_add_new_mobile_clients(source.auto_add_new_mobile_clients());
    target.set_auto_conflict_resolution_type(source.auto_conflict_resolution_type());
    target.set_default_license_assignment(source.default_license_assignment());
    return target;
}

QString modeTextOrDefault(quint32 mode)
{
    return unixModeString(mode == 0 ? 0775 : mode);
}

void answerWithFile(ZT::AdminRequestData& request, const std::shared_ptr<QFile>& file, qint64 size,
                    const QByteArray& head)
{
    if (!request.socket())
        return;
    // This runs after the handler has returned, so it shares ownership of the file and copies the
    // head; the request has to exist until then.
    const auto write = [&request, file, size, head] {
        ZT::SslSocket& socket = *request.socket();
        request.reply.set_requesttype(request.code());
        request.reply.set_result(admin_result::kDone);
        if (!writeProtobufMessage(request.reply, socket) ||
            socket.writeRawData(head.constData(), head.size()) != head.size() ||
            !sendFile(*file, size, socket))
            request
                .closeAfterAnswer(); // the console would take what comes next for the file's rest
    };
    request.addDeferredAction([&request, write] { request.answerBy(write); });
}
