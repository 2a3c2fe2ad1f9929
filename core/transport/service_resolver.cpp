/*
 * Resolves a service record to a host and port in two steps: the DNS-SD library names the host,
 * then QHostInfo looks up its addresses. Both run from the event loop, one resolve at a time, with
 * its state in m_resolve. A finished lookup, even a failed one, ends with bonjourResolverReady;
 * earlier failures emit only error.
 */
#include "transport/service_resolver.h"

#include <QPointer>
#include <QSocketNotifier>
#include <QtEndian>

#include <dns_sd.h>

#include <optional>

// The receiver of all that is queued for one resolve: nothing of it can reach the next one.
struct BonjourServiceResolver::Resolve : QObject {
    struct Reply {
        int error;
        QString host;
        int port;
        QByteArray txtRecord;
    };

    ~Resolve() override
    {
        // The notifier goes first, because deallocating the service closes the descriptor it
        // watches.
        notifier.reset();
        if (service)
            DNSServiceRefDeallocate(service);
        if (lookupId != 0)
            QHostInfo::abortHostLookup(lookupId);
    }

    // Only keeps the reply: receivers of our signals aren't called from inside the library.
    static void takeReply(DNSServiceRef, DNSServiceFlags, uint32_t, DNSServiceErrorType error,
                          const char*, const char* host, uint16_t port, uint16_t txtLength,
                          const unsigned char* txt, void* context)
    {
        std::optional<Reply>& reply = static_cast<Resolve*>(context)->reply;
        if (reply)
            return;
        // The port comes in network order: 8080 is 0x1F90, which a little-endian machine would
        // read as 0x901F, 36895.
        if (error != kDNSServiceErr_NoError) // the other arguments mean nothing then
            reply = Reply{error, {}, -1, {}};
        else
            reply = Reply{error, QString::fromUtf8(host), qFromBigEndian(port),
                          QByteArray(reinterpret_cast<const char*>(txt), txtLength)};
    }

    DNSServiceRef service = nullptr;
    std::unique_ptr<QSocketNotifier> notifier;
    std::optional<Reply> reply; // the first one
    int lookupId = 0;
};

BonjourServiceResolver::BonjourServiceResolver(QObject* parent) : QObject(parent) {}

BonjourServiceResolver::~BonjourServiceResolver() = default;

void BonjourServiceResolver::resolve(const ServiceRecord& record)
{
    if (m_resolve) {
        qWarning("resolve in process, aborting");
        return;
    }
    // Held locally until all is set up: an early return frees it, and m_resolve is still null when
    // error is emitted, so a receiver may call resolve() again.
    auto resolve = std::make_unique<Resolve>();
    const DNSServiceErrorType code = DNSServiceResolve(
        &resolve->service, 0, 0, record.name.toLocal8Bit().constData(),
        record.type.toLocal8Bit().constData(), record.domain.toLocal8Bit().constData(),
        &Resolve::takeReply, resolve.get());
    if (code != kDNSServiceErr_NoError) {
        // After a failure the library's reference isn't valid, and the destructor must not
        // deallocate it.
        resolve->service = nullptr;
        emit error(code);
        return;
    }
    const int descriptor = DNSServiceRefSockFD(resolve->service);
    if (descriptor < 0) {
        emit error(kDNSServiceErr_Invalid);
        return;
    }
    resolve->notifier = std::make_unique<QSocketNotifier>(descriptor, QSocketNotifier::Read);
    connect(resolve->notifier.get(), &QSocketNotifier::activated, this,
            &BonjourServiceResolver::processResult);
    m_resolve = std::move(resolve);
}

void BonjourServiceResolver::processResult()
{
    // Calls takeReply before it returns, if a reply has come.
    if (const int code = DNSServiceProcessResult(m_resolve->service); code != 0)
        return fail(code);
    if (!m_resolve->reply)
        return;
    const Resolve::Reply reply = *m_resolve->reply;
    if (reply.error != 0)
        return fail(reply.error);
    m_resolve->notifier->setEnabled(false);
    // The lookup starts before the signal, after which no member is touched: a receiver may delete
    // this object.
    m_resolve->lookupId = QHostInfo::lookupHost(
        reply.host, m_resolve.get(), [this](const QHostInfo& host) { finishLookup(host); });
    emit bonjourTXTRecordResolved(quint16(reply.txtRecord.size()),
                                  reinterpret_cast<const uchar*>(reply.txtRecord.constData()));
}

void BonjourServiceResolver::finishLookup(const QHostInfo& host)
{
    m_resolve->lookupId = 0;
    // A receiver may delete the resolver during either signal.
    const QPointer<BonjourServiceResolver> isAlive(this);
    if (host.error() != QHostInfo::NoError)
        emit error(kHostNotFound);
    else
        emit bonjourRecordResolved(host, m_resolve->reply->port);
    if (!isAlive)
        return;
    // Cleared before the signal, so that its receiver can start the next resolve at once.
    m_resolve.reset();
    emit bonjourResolverReady();
}

void BonjourServiceResolver::fail(int code)
{
    m_resolve->notifier->setEnabled(false); // the descriptor may stay readable for ever
    // Queued because the notifier, which the reset destroys, is still emitting the signal that led
    // here. Until then resolve() refuses new work.
    QMetaObject::invokeMethod(
        m_resolve.get(), [this] { m_resolve.reset(); }, Qt::QueuedConnection);
    emit error(code);
}
