// Process-wide QObjects belong to the main thread, whichever thread asks for them first.
#pragma once

class QObject;

// Called right after creating such an object, on the thread that created it. Does nothing without
// an application object, and for a QThread.
void moveSingletonToMainThread(QObject* singleton);

// What an instance() accessor returns: created by the first call and never destroyed, so that a
// thread that still works at exit finds it.
template <typename Object>
Object& mainThreadSingleton()
{
    static Object* const object = [] {
        auto* created = new Object;
        moveSingletonToMainThread(created);
        return created;
    }();
    return *object;
}
