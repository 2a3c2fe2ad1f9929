/*
 * Hands a QObject that was created on another thread over to the main thread and logs where it
 * came from. Qt lets only the object's own thread push it elsewhere, hence the call by its
 * creator.
 */
#include "runtime/singleton.h"

#include "runtime/log.h"
#include "runtime/process/type_name.h"

#include <QCoreApplication>
#include <QThread>

void moveSingletonToMainThread(QObject* singleton)
{
    const QCoreApplication* application = QCoreApplication::instance();
    const QThread* origin = singleton->thread();
    if (!application || qobject_cast<QThread*>(singleton) || origin == application->thread())
        return;
    const QString name = demangledTypeName(typeid(*singleton));
    // An object may belong to no thread, so the origin can be null.
    const QString originClass = QString::fromUtf8(origin ? origin->metaObject()->className() : "");
    const QString originName = origin ? origin->objectName() : QString();
    singleton->moveToThread(application->thread());
    logMessage(kLogWarn, "Moving %1 singleton from %2:%3 to the main thread", name, originClass,
               originName);
}
