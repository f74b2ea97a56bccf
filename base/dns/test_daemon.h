// For tests: running other programs.
#pragma once

#include <signal.h>
#include <sys/wait.h>

#include <array>
#include <cstdio>
#include <string>
#include <vector>

#include "base/foundation/exception.h"
#include "base/system/spawn.h"

namespace zorv {

// Runs a shell command and returns what it prints. Throws when the command fails.
inline std::string outputOf(const std::string& command) {
    FILE* pipe = popen(command.c_str(), "re");
    std::string output;
    std::array<char, 4096> buffer;
    while (const size_t size = fread(buffer.data(), 1, buffer.size(), pipe))
        output.append(buffer.data(), size);
    if (pclose(pipe) != 0) throw SystemException(command + " failed: " + output);
    return output;
}

// A program that runs in the background until this object is destroyed.
class TestDaemon final {
public:
    explicit TestDaemon(const std::vector<std::string>& command)
        : m_process(spawnfve(SpawnMode::start, command[0], command)) {}
    TestDaemon(const TestDaemon&) = delete;
    TestDaemon& operator=(const TestDaemon&) = delete;
    ~TestDaemon() {
        signal(SIGTERM);
        signal(SIGCONT);
        waitpid(m_process, nullptr, 0);
    }

    // Sends a signal. After SIGSTOP the process has really stopped when this returns.
    void signal(int number) const {
        kill(m_process, number);
        if (number == SIGSTOP) waitpid(m_process, nullptr, WUNTRACED);
    }

private:
    const pid_t m_process;
};

}  // namespace zorv
