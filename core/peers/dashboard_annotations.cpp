/*
 * Marks a span of time on the dashboard: one call creates an annotation on the server, a later one
 * gives it its end. Both requests block, so they run on pool threads. The future in m_lastCreate
 * links them, as it brings the id that the update needs.
 */
#include "peers/dashboard_annotations.h"

#include "rest/django_service.h"
#include "runtime/log.h"

#include <QThreadPool>
#include <QtConcurrentRun>

DashboardAnnotationHandler& DashboardAnnotationHandler::instance()
{
    static DashboardAnnotationHandler handler;
    return handler;
}

void DashboardAnnotationHandler::createSingleAnnotation(const QStringList& tags,
                                                        const QString& description)
{
    m_lastCreate = QtConcurrent::run([tags, description]() -> qint64 {
        const NetworkReply reply = ZT::DjangoService::instance().blockingPostJsonMap(
            "dashboard_datasource/create_single_annotation",
            {{"tags", tags},
             {"description", description},
             {"time", QDateTime::currentMSecsSinceEpoch()}});
        // A failed request and a reply without an id both give 0, which updateAnnotation takes as
        // no annotation.
        return reply.failed() ? 0 : reply.json().toMap().value("id").toLongLong();
    });
}

void DashboardAnnotationHandler::updateAnnotation(const QStringList& tags,
                                                  const QString& description)
{
    // A future that was never assigned counts as cancelled, so without an earlier create nothing
    // happens.
    if (m_lastCreate.isCanceled())
        return;
    // Taken before the task starts, since waiting for the id would make the end too late.
    const qint64 end = QDateTime::currentMSecsSinceEpoch();
    // The task has its own copy of the future, so a later create can't change which annotation it
    // updates.
    QThreadPool::globalInstance()->start([create = m_lastCreate, tags, description, end] {
        const qint64 id = create.result();
        if (id < 1) {
            logMessage(kLogFatal, "Failed to create Dashboard annotation. No annotation ID found.");
            return;
        }
        const NetworkReply reply = ZT::DjangoService::instance().blockingPostJsonMap(
            "dashboard_datasource/update_annotation", {{"tags", tags},
                                                       {"description", description},
                                                       {"timeEnd", end},
                                                       {"annotation_id", id}});
        if (reply.failed())
            logMessage(kLogFatal, "Failed to update Dashboard annotation.");
    });
}
