// Makes a server findable on the local network, through the system's DNS-SD daemon. Without a
// daemon nothing is announced, and nothing else happens.
#pragma once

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
    struct Registration;
    std::unique_ptr<Registration> m_registration;
};
