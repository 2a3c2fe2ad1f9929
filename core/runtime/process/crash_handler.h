// Writes a crash into the log: the signal and where it happened. The process then dies of that
// signal, whatever state it is in: a crash inside the allocator or while the log is being written
// must not leave it hanging.
#pragma once

// Installs the handler on SIGABRT, SIGBUS, SIGSEGV, SIGFPE and SIGILL, unless core dumps are
// allowed: those tell more.
void setupCrashHandlers();
void installCrashHandler(int signal);

// Without this a thread whose stack is full dies without a line in the log. Threads that work on
// what peers send call it when they start, a pool's with every task: a second call costs nothing.
void reportStackOverflowsOfThisThread();
