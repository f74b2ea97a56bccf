/*
 * Checks the probes against real sockets on the loopback address, first with nothing listening and
 * then with a small server.
 */
#include "preflint/probes.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <thread>

#include "safe/descriptor.h"

namespace preflint {
namespace {

sockaddr_in addressOf(uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = inet_addr("127.0.0.1");
    return address;
}

TEST(Probes, TellOpenPortsFromClosedOnes) {
    const sockaddr_in address = addressOf(445);
    EXPECT_EQ(probeTcpPort(address), ProbeOutcome::failed);
    EXPECT_EQ(probeSmbPort(address), ProbeOutcome::failed);

    const Descriptor server(socket(AF_INET, SOCK_STREAM, 0));
    ASSERT_EQ(bind(server, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(listen(server, 5), 0);
    EXPECT_EQ(probeTcpPort(address), ProbeOutcome::answered);
    // The earlier TCP probe still waits in the listen queue, so the first `accept` takes that
    // connection and the second takes the SMB probe's. MSG_NOSIGNAL is needed because the first
    // peer has closed its end already.
    std::thread answer([&] {
        for (int i = 0; i < 2; ++i) {
            const Descriptor client(accept(server, nullptr, nullptr));
            send(client, "\0\0\0\1?", 5, MSG_NOSIGNAL);
        }
    });
    EXPECT_EQ(probeSmbPort(address), ProbeOutcome::answered);
    answer.join();
}

TEST(Probes, ShowTime) {
    // Time 0 reads as midnight on a Thursday only when local time is UTC.
    setenv("TZ", "UTC", 1);
    EXPECT_EQ(formatTime(0), "Thu Jan, 01 00:00:00 UTC");
}

}  // namespace
}  // namespace preflint
