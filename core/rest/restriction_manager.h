// Which objects of the model an administrator holds at the moment. The web application keeps these
// locks; this is our copy of them, at most a second behind while the message bus works and half a
// minute otherwise.
//
// Look-ups answer from memory, on any thread. The object lives on the main thread.
#pragma once

#include "runtime/names/object_key.h"
#include "runtime/snapshot.h"
#include "runtime/try_again.h"

#include <map>

namespace msg::nats {
class MessagingController;
}
struct NetworkReply;

class RestrictionManager : public QObject {
    Q_OBJECT
public:
    RestrictionManager(QObject* parent, msg::nats::MessagingController* controller);

    bool isLocked(const ObjectKey& key) const;
    // Empty when there is none. Its "owner" holds "session_key_hash" and "user_id".
    QJsonObject lockRecordOf(const ObjectKey& key) const;
    bool isLockedByOtherSession(const QString& sessionKeyHash) const;

    // False while the web application doesn't tell us the locks: they may be gone by now. On the
    // object's thread.
    bool isCurrent() const { return !m_hasFailed; }

    // Reads the locks anew. Call it after removing some at the web application. Any thread may.
    void refresh();

private:
    void readLocks();
    void onLocksReceived(const NetworkReply& reply);

    Snapshot<std::map<ObjectKey, QJsonObject>> m_records;
    // Used on the object's thread only.
    QTimer m_nextRead;
    bool m_isReading = false;
    bool m_isOutdated = false; // something has changed since the request went out
    bool m_hasFailed = false;
    RetryPause m_retryPause;
};
