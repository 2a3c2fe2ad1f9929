// What the thread sanitizer has to be told about Qt, whose libraries aren't instrumented. Included
// by the file with main() alone: by that of the tests itself, by those of the programs through
// their build.
#pragma once

#ifdef __SANITIZE_THREAD__

#include <QObject>
#include <QThreadPool>

#include <cstdarg>
#include <dlfcn.h>
#include <sanitizer/tsan_interface.h>
#include <sched.h>

// Takes the place of Qt's function in the test program: what a thread did before it queued a call
// happened before the call.
class OrderedCall : public QtPrivate::QSlotObjectBase {
public:
    explicit OrderedCall(QSlotObjectBase* call) : QSlotObjectBase(&run), m_call(call)
    {
        __tsan_release(this);
    }

private:
    __attribute__((no_sanitize("thread"))) static void
    run(int operation, QSlotObjectBase* self, QObject* receiver, void** arguments, bool*)
    {
        auto* const ordered = static_cast<OrderedCall*>(self);
        __tsan_acquire(ordered);
        if (operation == Call) {
            ordered->m_call->call(receiver, arguments);
            __tsan_release(ordered); // the caller may delete it
        } else if (operation == Destroy) {
            ordered->m_call->destroyIfLastRef();
            delete ordered;
        }
    }

    QSlotObjectBase* const m_call;
};

bool QMetaObject::invokeMethodImpl(QObject* object, QtPrivate::QSlotObjectBase* slot,
                                   Qt::ConnectionType type, void* result)
{
    using Function = bool (*)(QObject*, QtPrivate::QSlotObjectBase*, Qt::ConnectionType, void*);
    static const auto original = reinterpret_cast<Function>(
        dlsym(RTLD_NEXT,
              "_ZN11QMetaObject16invokeMethodImplEP7QObjectPN9QtPrivate15QSlotObjectBaseEN2Qt14"
              "ConnectionTypeEPv"));
    return original(object, new OrderedCall(slot), type, result);
}

// The same for work that is given to a pool.
class OrderedWork : public QRunnable {
public:
    explicit OrderedWork(std::function<void()> work) : m_work(std::move(work))
    {
        __tsan_release(this);
    }

    __attribute__((no_sanitize("thread"))) void run() override
    {
        __tsan_acquire(this);
        m_work();
    }

private:
    const std::function<void()> m_work;
};

void QThreadPool::start(std::function<void()> work, int priority)
{
    start(new OrderedWork(std::move(work)), priority);
}

// QProcess starts its child in the memory of the parent. The sanitizer takes that for a fork and
// would follow no lock of the calling thread any more: hide it.
extern "C" int clone(int (*function)(void*), void* stack, int flags, void* argument, ...) noexcept
{
    static const auto original =
        reinterpret_cast<decltype(&clone)>(dlsym(dlopen("libc.so.6", RTLD_LAZY), "clone"));
    va_list rest;
    va_start(rest, argument);
    void* const parentId = va_arg(rest, void*);
    void* const tls = va_arg(rest, void*);
    void* const childId = va_arg(rest, void*);
    va_end(rest);
    return original(function, stack, flags, argument, parentId, tls, childId);
}

// What uninstrumented libraries do with memory isn't judged. Their threads end with the process.
extern "C" const char* __tsan_default_options()
{
    return "ignore_noninstrumented_modules=1:report_thread_leaks=0";
}

extern "C" const char* __tsan_default_suppressions()
{
    return "race:QWaitCondition::~QWaitCondition\n" // comes after the end of its QThread
           "race:QMetaTypeForType<NetworkReply>\n"  // the copy that travels with a queued signal
           "race:QtPrivate::QStaticSlotObject\n" // connected on another thread, under a lock of Qt
           "race:^QFunctorSlotObject$\n"         // likewise: what the slot has captured
           "race:~MapKernel\n"                   // the end of a QtConcurrent::map, likewise
           "race:qresultstore.h\n"               // the results of QtConcurrent, under a lock of Qt
           "race:s_s3_meta_request_destroy\n";   // follows the end of the request on another thread
}

#endif
