// Makes a server findable on the local network, through the system's DNS-SD daemon: as soon as
// there is one, and again after its restart.
#pragma once

#include "runtime/try_again.h"

#include <QObject>

#include <memory>

class BonjourServiceRegister : public QObject {
public:
    explicit BonjourServiceRegister(QObject* parent = nullptr);
    ~BonjourServiceRegister() override;

    // Announces the service, under this host's name and in its default domain unless told
    // otherwise, until the object is destroyed.
    void registerService(const QString& type, quint16 port);
    void registerService(const QString& name, const QString& type, quint16 port);
    void registerService(const QString& name, const QString& type, const QString& domain,
                         quint16 port);

private:
    struct Service {
        QString name;
        QString type;
        QString domain;
        quint16 port = 0;
    };
    struct Registration;

    void announce();

    Service m_service;
    std::unique_ptr<Registration> m_registration;
    TryAgain m_retry{this, [this] { announce(); }};
};
