// Any bytes as a request of a device that isn't a client yet: the header with its payload goes
// to the real handler. The cache is empty and there is no database; downloads have their own
// workers and are left out. A handler that reports success has written an answer, and has taken
// exactly the payload that the socket would have waited for.

#include "clientserver/cache/preferences.h"
#include "clientserver/dispatch.h"
#include "messaging/message.h"
#include "runtime/log.h"

#include "zephtor/zt_gpb/ZTServerMessages.pb.h"

#include <QCoreApplication>

#include <cstdlib>

namespace {

class Newcomer : public NatsChannel {
public:
    using NatsChannel::NatsChannel;

    QByteArray read(quint32 size) override
    {
        const QByteArray bytes = NatsChannel::read(size);
        m_taken += bytes.size();
        return bytes;
    }
    RequestSender sender() const override { return {.machineId = QStringLiteral("newcomer")}; }

    qint64 taken() const { return m_taken; }

private:
    qint64 m_taken = 0;
};

} // namespace

extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv)
{
    static const auto* const application = new QCoreApplication(*argc, *argv);
    Q_UNUSED(application);
    setLogLevel(0);
    // Otherwise the reports of unknown devices wouldn't be read.
    gpb_server::Preferences preferences;
    preferences.set_committed_auto_add_new_desktop_clients(1);
    setPrefs(preferences);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    msg::Message message;
    message.data = QByteArray::fromRawData(reinterpret_cast<const char*>(data), qsizetype(size));
    Newcomer channel(message);
    BoosterRequest request;
    if (!channel.readRequest(request))
        return 0;
    requestHeaderText(request);
    // The bus asks only for the code, a connection only for a valid header.
    if (!isAllowedOverNats(request.type) && (!request.isValid() || request.isWorkerPoolDownload()))
        return 0;
    const bool isAnswered = ZTServerHandleRequest(request, channel);
    if (channel.taken() > request.payloadSize())
        std::abort();
    if (isAnswered && (channel.reply().isEmpty() || channel.taken() != request.payloadSize()))
        std::abort();
    return 0;
}
