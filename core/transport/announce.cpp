#include "transport/announce.h"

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

    DNSServiceRef service = nullptr;
    std::unique_ptr<QSocketNotifier> notifier;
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
    // The library calls back even where nobody wants to know what it has registered.
    const DNSServiceRegisterReply ignore = [](auto...) {};
    const QByteArray nameText = name.toUtf8();
    const QByteArray domainText = domain.toUtf8();
    m_registration = std::make_unique<Registration>();
    DNSServiceRef& service = m_registration->service;
    if (DNSServiceRegister(
            &service, 0, 0, name.isNull() ? nullptr : nameText.constData(),
            type.toUtf8().constData(), domain.isEmpty() ? nullptr : domainText.constData(), nullptr,
            qToBigEndian(port), 0, nullptr, ignore, nullptr) != kDNSServiceErr_NoError) {
        service = nullptr;
        return;
    }
    const int descriptor = DNSServiceRefSockFD(service);
    if (descriptor < 0)
        return;
    auto& notifier = m_registration->notifier;
    notifier = std::make_unique<QSocketNotifier>(descriptor, QSocketNotifier::Read);
    connect(notifier.get(), &QSocketNotifier::activated, this, [this] {
        // After an error the descriptor would stay readable for ever.
        if (DNSServiceProcessResult(m_registration->service) != kDNSServiceErr_NoError)
            m_registration->notifier->setEnabled(false);
    });
}
