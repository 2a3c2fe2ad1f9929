// Marks a span of time on the dashboard. The requests are made in the background; both calls belong
// to one thread.
#pragma once

#include <QFuture>
#include <QStringList>

class DashboardAnnotationHandler {
public:
    static DashboardAnnotationHandler& instance();

    // Opens an annotation that begins now.
    void createSingleAnnotation(const QStringList& tags, const QString& description);
    // Lets the one that was opened last end now. Does nothing when none was ever opened.
    void updateAnnotation(const QStringList& tags, const QString& description);

private:
    QFuture<qint64> m_lastCreate; // gives the annotation's id, or 0
};
