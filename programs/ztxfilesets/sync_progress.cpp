#include "ztxfilesets/sync_progress.h"

#include "messaging/messaging_controller.h"
#include "runtime/log.h"
#include "runtime/names/nats_subjects.h"

#include <QJsonDocument>
#include <QJsonObject>

QByteArray SyncProgress::toJson() const
{
    return QJsonDocument(QJsonObject{{"retryCount", retryCount}, {"status", int(status)}})
        .toJson(QJsonDocument::Compact);
}

SyncProgress SyncProgress::fromJson(const QByteArray& json)
{
    const QJsonDocument document = QJsonDocument::fromJson(json);
    if (!document.isObject())
        return {SyncProgressStatus::Stopped, 0};
    return {SyncProgressStatus(document["status"].toInt()), document["retryCount"].toInt()};
}

SyncProgressRecord::SyncProgressRecord(msg::MessagingControllerBase& bus)
    : m_bus(bus), m_reader(bus.createKeyValueReader(nats_bucket::kName))
{}

msg::KeyValueEntry SyncProgressRecord::read() const
{
    return m_heldBack ? *m_heldBack : m_reader->get(nats_bucket::kFilesetsSyncProgress);
}

void SyncProgressRecord::write(const SyncProgress& progress, const char* caller)
{
    m_heldBack = {progress.toJson(), QDateTime::currentDateTimeUtc()};
    writeWhatWasHeldBack(caller);
}

void SyncProgressRecord::writeWhatWasHeldBack(const char* caller)
try {
    if (!m_bus.isConnected())
        return;
    if (!m_writer)
        m_writer = m_bus.createKeyValueWriter(nats_bucket::kName);
    if (m_heldBack)
        m_writer->put(nats_bucket::kFilesetsSyncProgress, m_heldBack->value);
    m_heldBack.reset();
} catch (const std::exception& error) {
    if (m_writer)
        logMessage(kLogFatal, "Failed in %1 (writing to store): %2", caller, error.what());
    else
        logMessage(kLogWarn, "[%1] failed to create value reader or writer: %2",
                   "ApplicationController", error.what());
}
