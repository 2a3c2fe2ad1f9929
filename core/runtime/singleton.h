// Process-wide QObjects belong to the main thread, whichever thread asks for them first.
#pragma once

class QObject;

// Every instance() accessor of a QObject calls this right after creating the object, on the thread
// that created it:
//
//     static Service* const service = [] {
//         auto* created = new Service;
//         moveSingletonToMainThread(created);
//         return created;
//     }();
//
// Does nothing without an application object, and for a QThread.
void moveSingletonToMainThread(QObject* singleton);
