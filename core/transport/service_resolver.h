// Finds host, port and TXT record of a service that is announced on the local network, through the
// system's DNS-SD daemon. Needs the event loop of its thread.
#pragma once

#include <QHostInfo>
#include <QObject>

#include <memory>

struct ServiceRecord {
    QString name;
    QString type;   // such as "_ztsrv-s._tcp"
    QString domain; // empty for the default one
};

class BonjourServiceResolver : public QObject {
    Q_OBJECT
public:
    static constexpr int kHostNotFound = 3; // every other error is the library's

    explicit BonjourServiceResolver(QObject* parent = nullptr);
    ~BonjourServiceResolver() override;

    // One at a time. The next may begin with `bonjourResolverReady`, or after an `error` once the
    // event loop has run.
    void resolve(const ServiceRecord& record);

signals:
    // After the host has been looked up, found or not.
    void bonjourResolverReady();
    // The bytes are valid during the emission only.
    void bonjourTXTRecordResolved(quint16 txtRecordLen, const uchar* pTxtRecord);
    void bonjourRecordResolved(const QHostInfo& hostInfo, int port);
    void error(int code);

private:
    struct Resolve;

    void processResult();
    void finishLookup(const QHostInfo& host);
    void fail(int code);

    std::unique_ptr<Resolve> m_resolve; // null while idle
};
