/*
 * Names the calling thread both in Qt and in the kernel.
 */
#include "runtime/process/thread_name.h"

#include <QThread>

#include <sys/prctl.h>

void nameThisThread(const char* name)
{
    QThread::currentThread()->setObjectName(QString::fromLatin1(name));
    prctl(PR_SET_NAME, name);
}
