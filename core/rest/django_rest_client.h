// A service that knows whether it is reachable, and that can follow another one.
//
// The object lives on the main thread; configure() may be called from any thread, also under a lock
// of the caller's, as long as no slot that takes the same lock is connected directly.
#pragma once

#include "rest/rest_client.h"

#include <QTimer>

namespace gpb_server {
class Preferences;
}

class DjangoRestClient : public RestClient {
    Q_OBJECT
public:
    DjangoRestClient(const QString& host, int port, const QString& basePath);

    bool isOnline() const { return m_online; }

    // A difference makes the client offline until a check succeeds. With `check` the service is
    // asked now and from then on regularly; without it the client stops asking.
    void configure(const QString& host, int port, const QString& secret, bool check);
    // One without a secret leaves the client's: a token that can't be read at present stays in use.
    void configure(const gpb_server::DjangoServerData& server, bool check);
    // The same with the inventory server of the preferences.
    void configureFromPreferences(const gpb_server::Preferences& preferences, bool check);

    // From now on `follower` has the host, port, secret and online state of `source`. It keeps its
    // base path and asks nobody itself.
    static void connectStatusChanged(DjangoRestClient& follower, DjangoRestClient& source);

signals:
    void statusChanged(bool online);
    // Reach the object's own thread, where the timer of the online check lives.
    void stopTimerLater();
    void checkOnlineLater();

protected:
    // Runs after each successful check, on the object's thread.
    virtual void onServiceAnswered() {}

private:
    void startChecking();
    void stopChecking();
    void slotCheckOnline();
    void setOnline(bool online);

    std::atomic<bool> m_online{false};
    std::atomic<int> m_generation{
        0}; // of the configuration; the answer of an earlier server is stale
    // Used on the object's thread only.
    int m_checkedGeneration = -1; // of the check that is under way; -1 without one
    bool m_isChecking = false;
    QTimer m_checkTimer;
};
