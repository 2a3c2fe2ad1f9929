// Cuts a piece of work off at each of its steps: at every call that changes something in its
// folders, whoever makes it, Qt included.
//
//     atEveryStep([&] { ...; return QStringList{folder}; },  // how it was before
//                 [&] { renew(); },
//                 [&] { start(); EXPECT_TRUE(...); });       // the next life
//
// The next life begins with what the folders held before each step, as if the process had been
// killed there, and then after each call has failed.
//
// Takes the place of functions of the C library, so it is for the one file of a test's program.
#pragma once

#include "runtime/text.h"

#include <QDir>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <cstdarg>
#include <filesystem>
#include <functional>
#include <mutex>

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

class FileSteps {
public:
    // Until stop(). The step that is to fail counts from 0.
    explicit FileSteps(const QStringList& folders, std::optional<size_t> failing = {})
        : m_failing(failing)
    {
        for (const QString& folder : folders)
            m_folders.push_back(QDir(folder).canonicalPath().toStdString());
        const std::lock_guard lock(mutex());
        current() = this;
    }
    ~FileSteps() { stop(); }
    void stop()
    {
        const std::lock_guard lock(mutex());
        current() = nullptr;
    }

    const std::vector<std::string>& names() const { return m_names; }

    // Makes the folders what they were before that step.
    void restore(size_t step) const
    {
        for (size_t i = 0; i < m_folders.size(); ++i) {
            for (const auto& entry : std::filesystem::directory_iterator(m_folders[i]))
                std::filesystem::remove_all(entry);
            std::filesystem::copy(stateOf(step, i), m_folders[i], kAll);
        }
    }

    // What the functions below ask: false when the call is to fail.
    static bool mayChange(const char* call, const std::string& path)
    {
        const std::lock_guard lock(mutex());
        return !current() || current()->take(call, path);
    }
    static bool mayChange(const char* call, int descriptor)
    {
        const std::lock_guard lock(mutex());
        if (!current())
            return true;
        char path[PATH_MAX];
        const auto link = "/proc/self/fd/" + std::to_string(descriptor);
        const ssize_t size = readlink(link.c_str(), path, sizeof path);
        return size <= 0 || current()->take(call, std::string(path, size_t(size)));
    }

private:
    static constexpr auto kAll = std::filesystem::copy_options::recursive;

    // The threads of libraries ask, too, and what take() does asks once more.
    static std::recursive_mutex& mutex()
    {
        static std::recursive_mutex value;
        return value;
    }
    static FileSteps*& current()
    {
        static FileSteps* value = nullptr;
        return value;
    }

    bool take(const char* call, const std::string& path)
    {
        static thread_local bool isCopying = false;
        const auto isAbove = [&](const std::string& folder) { return path.starts_with(folder); };
        if (isCopying || isLock(path) || std::ranges::none_of(m_folders, isAbove))
            return true;
        isCopying = true;
        const size_t step = m_names.size();
        for (size_t i = 0; i < m_folders.size(); ++i) {
            std::filesystem::create_directories(stateOf(step, i));
            for (const auto& entry : std::filesystem::directory_iterator(m_folders[i])) {
                if (!isLock(entry.path().string()))
                    std::filesystem::copy(entry, stateOf(step, i) / entry.path().filename(), kAll);
            }
        }
        isCopying = false;
        m_names.push_back(call + (' ' + path));
        errno = EIO;
        return step != m_failing;
    }
    std::filesystem::path stateOf(size_t step, size_t folder) const
    {
        return m_states.filePath(fillText("%1/%2", step, folder)).toStdString();
    }
    // It names this process, which the next life would find dead.
    static bool isLock(const std::string& path) { return path.ends_with(".lock"); }

    const std::optional<size_t> m_failing;
    std::vector<std::string> m_folders;
    std::vector<std::string> m_names;
    const QTemporaryDir m_states;
};

inline void atEveryStep(const std::function<QStringList()>& prepare,
                        const std::function<void()>& work, const std::function<void()>& nextLife)
{
    FileSteps whole(prepare());
    work();
    whole.stop();
    EXPECT_FALSE(whole.names().empty());
    for (size_t step = 0; step < whole.names().size(); ++step) {
        SCOPED_TRACE("killed before: " + whole.names()[step]);
        whole.restore(step);
        nextLife();
    }
    for (size_t step = 0; step < whole.names().size(); ++step) {
        FileSteps steps(prepare(), step);
        work();
        steps.stop();
        SCOPED_TRACE("failed: " + (step < steps.names().size() ? steps.names()[step] : "nothing"));
        nextLife();
    }
}

// The function that is replaced.
#define REAL(name) reinterpret_cast<decltype(&name)>(dlsym(RTLD_NEXT, #name))

extern "C" {

int open64(const char* path, int flags, ...)
{
    static const auto real = REAL(open64);
    va_list rest;
    va_start(rest, flags);
    const unsigned mode = flags & (O_CREAT | __O_TMPFILE) ? va_arg(rest, unsigned) : 0;
    va_end(rest);
    const bool changes = (flags & (O_ACCMODE | O_CREAT | O_TRUNC)) != O_RDONLY;
    return changes && !FileSteps::mayChange("open", path) ? -1 : real(path, flags, mode);
}

ssize_t write(int file, const void* data, size_t size)
{
    static const auto real = REAL(write);
    return FileSteps::mayChange("write", file) ? real(file, data, size) : -1;
}

int fsync(int file)
{
    static const auto real = REAL(fsync);
    return FileSteps::mayChange("fsync", file) ? real(file) : -1;
}

int fdatasync(int file)
{
    static const auto real = REAL(fdatasync);
    return FileSteps::mayChange("fdatasync", file) ? real(file) : -1;
}

int fchmod(int file, mode_t mode) noexcept
{
    static const auto real = REAL(fchmod);
    return FileSteps::mayChange("fchmod", file) ? real(file, mode) : -1;
}

int rename(const char* from, const char* to) noexcept
{
    static const auto real = REAL(rename);
    return FileSteps::mayChange("rename", to) ? real(from, to) : -1;
}

int renameat2(int fromFolder, const char* from, int toFolder, const char* to,
              unsigned flags) noexcept
{
    static const auto real = REAL(renameat2);
    return FileSteps::mayChange("renameat2", to) ? real(fromFolder, from, toFolder, to, flags) : -1;
}

int linkat(int fromFolder, const char* from, int toFolder, const char* to, int flags) noexcept
{
    static const auto real = REAL(linkat);
    return FileSteps::mayChange("linkat", to) ? real(fromFolder, from, toFolder, to, flags) : -1;
}

int unlink(const char* path) noexcept
{
    static const auto real = REAL(unlink);
    return FileSteps::mayChange("unlink", path) ? real(path) : -1;
}
}

#undef REAL
