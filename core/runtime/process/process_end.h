// The end of a process that has been asked to: it comes in time whatever it waits for, and the exit
// code tells whether something was given up.
#pragma once

#include <QString>

#include <chrono>
#include <functional>
#include <memory>

// The process was asked to end and couldn't finish its work.
constexpr int kGaveUpExitCode = 12;

// Since the end was asked for. The service manager kills a process after 90 seconds.
struct EndLimits {
    std::chrono::seconds usual{28};
    std::chrono::seconds whileWriting{80};
    // For a program that loses nothing wherever it stops, but for UnfinishedWork: without any it
    // has only a second.
    bool mayStopAnywhere = false;
};

// Starts the watch over that; before the signal handlers are installed. A statement can't be called
// back from a database that doesn't answer, and some other waits look at no flag. `lastWords` are
// for the log of a process that ends without its destructors.
void limitEndOfProcess(std::function<void()> lastWords, const EndLimits& limits = {});

// For as long as it exists, the process has something to finish. The watch names it when it gives
// up, and waits longer for what is being written.
class UnfinishedWork {
public:
    enum Kind { Usual, Writing };
    explicit UnfinishedWork(const QString& name, Kind kind = Usual);
    ~UnfinishedWork();
    UnfinishedWork(const UnfinishedWork&) = delete;
    UnfinishedWork& operator=(const UnfinishedWork&) = delete;

private:
    const QString m_name;
    const Kind m_kind;
};

// A thread is still at work, and nobody waits for it any longer. What it uses is kept for good.
void leaveThreadBehind(std::shared_ptr<void> used = {});
bool isThreadLeftBehind();

// For the end of a main function. With a thread left behind the process ends here: destructors
// would take away what it uses.
int finishProcess(int exitCode);
