// The command line of ztxserver, read before any log is open.
#pragma once

#include <QString>

#include <optional>

struct ServerOptions {
    enum class Mode { None, Admin, Server };
    Mode mode = Mode::None; // the later of -a and -s wins
    bool kill = false;
    bool verbose = false; // log lines also go to standard output
};

// Computes the paths of the installation, loads the .env file and answers the options that only
// print something or run one command. A value is the exit code of a program that has nothing more
// to do.
[[nodiscard]] std::optional<int> parseServerCommandLine(int argc, char** argv,
                                                        ServerOptions& options);
