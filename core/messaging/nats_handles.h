// Owners of the message bus library's objects.
#pragma once

#include <QString>

#include <nats/nats.h>

#include <memory>

template <typename Object, auto destroy>
struct NatsDestroy {
    void operator()(Object* object) const { destroy(object); }
};

template <typename Object, auto destroy>
using NatsHandle = std::unique_ptr<Object, NatsDestroy<Object, destroy>>;

using NatsOptions = NatsHandle<natsOptions, natsOptions_Destroy>;
using NatsMessage = NatsHandle<natsMsg, natsMsg_Destroy>;
using NatsStore = NatsHandle<kvStore, kvStore_Destroy>;
using NatsWatcher = NatsHandle<kvWatcher, kvWatcher_Destroy>;
using NatsEntry = NatsHandle<kvEntry, kvEntry_Destroy>;

inline QString natsText(natsStatus status)
{
    return QString::fromUtf8(natsStatus_GetText(status));
}

// The library's last error on this thread, or the status' own text.
inline QString natsErrorText(natsStatus status)
{
    const QString text = QString::fromUtf8(nats_GetLastError(nullptr)).trimmed();
    // Where there is nothing to say, it still names the line of its source: "(conn.c:2088):".
    return text.isEmpty() || text.endsWith(QLatin1String("):")) ? natsText(status) : text;
}
