// Audit records through sluicer, beside the same blocks through `cat`. Each way ends at one socket
// whose other side reads everything.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "bench/comparison.h"

namespace {

constexpr const char* SOCKET = "/var/velmorta/event";
constexpr size_t BLOCK_LENGTH = 8986;
constexpr size_t RECORD_LENGTH = 16 + 300;
constexpr int RECORDS = 20'000;

// A record of the usual length, as the audit dispatcher writes it.
std::string block() {
    const uint32_t header[] = {1, 16, 1300, RECORD_LENGTH - 16};
    std::string bytes(BLOCK_LENGTH, '\0');
    memcpy(bytes.data(), header, sizeof header);
    memset(bytes.data() + sizeof header, 'x', RECORD_LENGTH - sizeof header);
    return bytes;
}

int listenAtSocket() {
    mkdir("/var/velmorta", 0755);
    unlink(SOCKET);
    sockaddr_un address{AF_UNIX, {}};
    strcpy(address.sun_path, SOCKET);
    const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
        listen(listener, 1) != 0)
        abort();
    return listener;
}

int connectToSocket() {
    sockaddr_un address{AF_UNIX, {}};
    strcpy(address.sun_path, SOCKET);
    const int connection = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) abort();
    return connection;
}

// Starts the program between `input` and, for one that writes to its standard output, `output`.
pid_t start(const std::string& program, int input, int output) {
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, input, 0);
    if (output >= 0) posix_spawn_file_actions_adddup2(&actions, output, 1);
    char* arguments[] = {const_cast<char*>(program.c_str()), nullptr};
    pid_t process;
    if (posix_spawnp(&process, program.c_str(), &actions, nullptr, arguments, environ) != 0)
        abort();
    posix_spawn_file_actions_destroy(&actions);
    return process;
}

void pass(benchmark::State& state, const std::string& program, bool isPlain) {
    const std::string bytes = block();
    const int listener = listenAtSocket();
    for (auto _ : state) {
        int input[2];
        if (pipe2(input, O_CLOEXEC) != 0) abort();
        const int output = isPlain ? connectToSocket() : -1;
        const pid_t process = start(program, input[0], output);
        close(input[0]);
        if (isPlain) close(output);
        std::thread writer([&] {
            for (int i = 0; i < RECORDS; ++i)
                if (write(input[1], bytes.data(), bytes.size()) < 0) abort();
            close(input[1]);
        });
        const int connection = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
        std::vector<char> buffer(1 << 20);
        size_t received = 0;
        for (ssize_t length; (length = read(connection, buffer.data(), buffer.size())) > 0;)
            received += length;
        if (received != RECORDS * (isPlain ? BLOCK_LENGTH : RECORD_LENGTH)) abort();
        writer.join();
        waitpid(process, nullptr, 0);
        close(connection);
    }
    close(listener);
    state.SetItemsProcessed(state.iterations() * RECORDS);
}

void ThroughCat(benchmark::State& state) { pass(state, "cat", true); }
BENCHMARK(ThroughCat)->UseRealTime()->Unit(benchmark::kMillisecond)->MinTime(2);

void ThroughSluicer(benchmark::State& state) {
    const auto here = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    pass(state, here / "../sluicer/sluicer", false);
}
BENCHMARK(ThroughSluicer)->UseRealTime()->Unit(benchmark::kMillisecond)->MinTime(2);

const Comparison RECORD_RATE{"records per second through sluicer beside cat", "ThroughSluicer",
                             "ThroughCat", Limit::atLeast, 0.5};

}  // namespace
