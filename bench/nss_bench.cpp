// A user looked up through the audit module, beside a client that only sends the same bytes to the
// daemon and reads its answer. In a Docker container the module looks into /etc/passwd first.
#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>

#include "bench/passwd_messages.h"
#include "client/properties2.h"
#include "client/protocol.h"
#include "client/server.h"
#include "nss/module.h"

namespace {

const char PATH[] = "/var/velmorta/audit";

int connectedSocket() {
    sockaddr_un address{AF_UNIX, {}};
    strcpy(address.sun_path, PATH);
    const int connection = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) abort();
    return connection;
}

// Serves one connection after the other in a thread of its own.
class Daemon {
public:
    Daemon() {
        std::filesystem::create_directories("/var/velmorta");
        unlink(PATH);
        sockaddr_un address{AF_UNIX, {}};
        strcpy(address.sun_path, PATH);
        const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
            listen(listener, 1) != 0)
            abort();
        m_thread = std::thread([this, listener] {
            for (;;) {
                const int connection = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
                if (m_isOver) {
                    close(connection);
                    break;
                }
                SessionStatus status;
                const auto session =
                    SessionAccept(connection, connection, Deadline::never(), VSXPrivGetMsgTable(),
                                  SKEIN2_MSG_SIGNING_DISABLED, status);
                while (SessionRecv(session, Deadline::never(), status))
                    SessionServerSend(session, answer(), Deadline::never());
                close(connection);
            }
            close(listener);
        });
    }
    ~Daemon() {
        m_isOver = true;
        close(connectedSocket());
        m_thread.join();
    }

private:
    std::atomic<bool> m_isOver = false;
    std::thread m_thread;
};

void BareClient(benchmark::State& state) {
    const Daemon daemon;
    const MsgHandle message = question();
    const std::span<char> request = MsgGetData(message);
    MsgHeader header;
    header.headerLength = headerLengthOf(5);
    header.version = 5;
    header.payloadLength = static_cast<uint32_t>(request.size() - MSG_HEADER_ROOM);
    const std::string_view bytes = copyHeader2Buf(header, 5, request);
    const size_t replySize = MsgGetData(answer()).size();
    char reply[1024];
    for (auto _ : state) {
        const int connection = connectedSocket();
        sendNumbers(connection, Deadline::never(), uint32_t{5}, CLIENT_HELLO_LENGTH, uint16_t{0});
        if (recv(connection, reply, SERVER_HELLO_LENGTH, MSG_WAITALL) < 0 ||
            send(connection, bytes.data(), bytes.size(), 0) < 0 ||
            recv(connection, reply, replySize, MSG_WAITALL) < 0)
            abort();
        close(connection);
    }
}
BENCHMARK(BareClient)->UseRealTime();

void Module(benchmark::State& state) {
    for (const char* folder : {"/opt/velmora/sbin", "/etc/velmorta"})
        std::filesystem::create_directories(folder);
    std::ofstream("/opt/velmora/sbin/quorad");
    std::ofstream(AUDIT_CONFIGURATION) << "nss.alt.zone.auditlevel: audit_if_possible\n";
    initializeLib();
    const Daemon daemon;
    passwd entry;
    char buffer[1024];
    int error;
    for (auto _ : state)
        if (_nss_velmorta_getpwnam_r("administrator", &entry, buffer, sizeof buffer, &error) !=
            NSS_STATUS_SUCCESS)
            abort();
    cleanupLib();
}
BENCHMARK(Module)->UseRealTime();

}  // namespace
