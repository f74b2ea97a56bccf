// For tests: runs the stand-in for the agent daemon and the audit daemon as a child process.
#pragma once

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

// Whether a test may fork while other threads allocate memory. The sanitizers' allocators can
// deadlock in the child; the C library's allocator cannot.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool CAN_FORK_BESIDE_THREADS = false;
#else
constexpr bool CAN_FORK_BESIDE_THREADS = true;
#endif

inline std::vector<std::string> linesOf(const std::string& path) {
    std::ifstream file(path);
    std::vector<std::string> lines;
    for (std::string line; std::getline(file, line);) lines.push_back(line);
    return lines;
}

class DaemonProcess final {
public:
    static constexpr const char* SOCKET = "/var/velmorix/daemon2";

    // Starts the daemon and waits until it accepts connections. The options are listed in
    // partners/standins/daemon.cpp.
    explicit DaemonProcess(std::vector<std::string> options = {}) {
        mkdir("/var/velmorix", 0755);
        unlink(SOCKET);
        options.insert(options.begin(), STANDIN_DAEMON);
        options.push_back(SOCKET);
        std::vector<char*> arguments;
        for (std::string& option : options) arguments.push_back(option.data());
        arguments.push_back(nullptr);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_addopen(&actions, 1, OUTPUT, O_WRONLY | O_CREAT | O_TRUNC, 0600);
        posix_spawn(&m_process, STANDIN_DAEMON, &actions, nullptr, arguments.data(), environ);
        posix_spawn_file_actions_destroy(&actions);
        while (access(SOCKET, F_OK) != 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    DaemonProcess(const DaemonProcess&) = delete;
    DaemonProcess& operator=(const DaemonProcess&) = delete;
    ~DaemonProcess() { stop(); }

    void stop() {
        if (m_process > 0) {
            kill(m_process, SIGKILL);
            waitpid(m_process, nullptr, 0);
        }
        m_process = 0;
    }

    // Returns the requests that the daemon has received so far, each as Msg2String shows it.
    std::vector<std::string> requests() const { return linesOf(OUTPUT); }

private:
    static constexpr const char* OUTPUT = "/tmp/requests";

    pid_t m_process = 0;
};
