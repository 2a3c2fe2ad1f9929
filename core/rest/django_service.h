// The companion web application itself: its own address, its heartbeat, and the requests that only
// it answers.
#pragma once

#include "rest/django_rest_client.h"

#include "zephtor/zt_gpb/ZTDjangoRestMessages.pb.h"

#include <atomic>

namespace gpb_server {
class MdmServerConfiguration;
}

namespace ZT {

class DjangoService : public DjangoRestClient {
    Q_OBJECT
public:
    DjangoService();
    static DjangoService& instance();

    // Takes the web application's host, secret and admin port from the preferences; sends nothing.
    void pushMdmServerConfiguration(const gpb_server::Preferences& preferences);
    // Told to the service with each heartbeat. Called on the object's thread.
    void setServerVersion(const QString& version);

    // Whether the last heartbeat has failed. Any thread may ask.
    bool isAway() const { return m_isAway; }

    NetworkReply getFingerprint(const QString& fingerprint) const;
    // Answers with a status from 200 to 299 when the devices were taken. Until then they are told
    // again.
    NetworkReply postAutoEnrollDevices(const zt_rest_server::EMMZTAutoEnrolledDevices& devices,
                                       int modelNumber) const;
    // Doesn't wait, and nobody looks at the answer.
    void refreshDashboardAssociation(const QString& message) const;

signals:
    // Emit it to start the heartbeat, which then goes on; later it only makes the next one come at
    // once.
    void startHeartBeat();
    // When the service has come up or gone down, and when it reports something new about itself.
    void serviceStatusChanged(bool up, const zt_rest_server::HealthCheck& health);

private:
    void sendHeartBeat();
    void onHeartBeat(const NetworkReply& reply);

    // Used on the object's thread only.
    QString m_serverVersion;
    QTimer m_heartBeat; // runs from one answer to the next request
    bool m_isAsking = false;
    bool m_isUp = false;
    std::atomic<bool> m_isAway{false};
    QByteArray m_lastReport;
};

} // namespace ZT

// Whether a web application answers there, without telling it our secret. Waits for some seconds.
bool isWebApplicationAt(const gpb_server::MdmServerConfiguration& server);

// Doesn't wait. The web application is told until it has answered.
void reportRemoteWipeExecuted(quint64 clientId);
// The client has logged on since: its certificate is that of another life, which isn't to be
// revoked.
void forgetRemoteWipe(quint64 clientId);
