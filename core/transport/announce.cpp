#include "transport/announce.h"

#include <QElapsedTimer>
#include <QSocketNotifier>
#include <QtEndian>

#include <dns_sd.h>

struct BonjourServiceRegister::Registration {
    ~Registration()
    {
        notifier.reset();
        if (service)
            DNSServiceRefDeallocate(service); // withdraws the announcement
    }

    // Also when the daemon has gone.
    static void onReply(DNSServiceRef, DNSServiceFlags, DNSServiceErrorType error, const char*,
                        const char*, const char*, void* registration)
    {
        if (error != kDNSServiceErr_NoError)
            static_cast<Registration*>(registration)->hasFailed = true;
    }

    DNSServiceRef service = nullptr;
    std::unique_ptr<QSocketNotifier> notifier;
    bool hasFailed = false;
};

BonjourServiceRegister::BonjourServiceRegister(QObject* parent) : QObject(parent) {}

BonjourServiceRegister::~BonjourServiceRegister() = default;

void BonjourServiceRegister::registerService(const QString& type, quint16 port)
{
    registerService({}, type, {}, port);
}

void BonjourServiceRegister::registerService(const QString& name, const QString& type, quint16 port)
{
    registerService(name, type, {}, port);
}

void BonjourServiceRegister::registerService(const QString& name, const QString& type,
                                             const QString& domain, quint16 port)
{
    m_service = {name, type, domain, port};
    announce();
}

void BonjourServiceRegister::announce()
{
    const QByteArray name = m_service.name.toUtf8();
    const QByteArray domain = m_service.domain.toUtf8();
    m_registration = std::make_unique<Registration>();
    DNSServiceRef& service = m_registration->service;
    QElapsedTimer clock;
    clock.start();
    if (DNSServiceRegister(&service, 0, 0, m_service.name.isNull() ? nullptr : name.constData(),
                           m_service.type.toUtf8().constData(),
                           domain.isEmpty() ? nullptr : domain.constData(), nullptr,
                           qToBigEndian(m_service.port), 0, nullptr, &Registration::onReply,
                           m_registration.get()) != kDNSServiceErr_NoError) {
        service = nullptr;
        // One that hangs keeps this thread for half a minute each time.
        constexpr int kQuickAnswerMs = 5000;
        if (!clock.hasExpired(kQuickAnswerMs))
            m_retry.later();
        return;
    }
    m_retry.reset();
    auto& notifier = m_registration->notifier;
    notifier =
        std::make_unique<QSocketNotifier>(DNSServiceRefSockFD(service), QSocketNotifier::Read);
    connect(notifier.get(), &QSocketNotifier::activated, this, [this] {
        if (DNSServiceProcessResult(m_registration->service) == kDNSServiceErr_NoError &&
            !m_registration->hasFailed)
            return;
        // The descriptor would stay readable for ever.
        m_registration->notifier->setEnabled(false);
        m_retry.later();
    });
}
