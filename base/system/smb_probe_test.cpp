#include "base/system/smb_probe.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "base/foundation/properties.h"
#include "base/system/connectutil.h"
#include "base/system/spawn.h"
#include "base/system/test_peer.h"

using namespace std::chrono_literals;
using namespace std::string_literals;

namespace zorv {

TEST(SmbProbe, IsAnsweredByARealServer) {
    std::filesystem::create_directories("/run/samba");
    std::ofstream("/etc/samba/smb.conf") << "[global]\nserver role = standalone\n";
    const int smbd = spawnfve(SpawnMode::start, "/usr/sbin/smbd", {"smbd", "--foreground"});
    ASSERT_GT(smbd, 0);
    const Deadline started = Deadline::after(20s);
    while (CheckGoodPort("127.0.0.1", {445}, started).empty() && !started.hasPassed())
        std::this_thread::sleep_for(20ms);

    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(445);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    std::string error;
    EXPECT_EQ(TrySmbNegotiate(address, error), 0) << error;
    kill(smbd, SIGTERM);
}

TEST(SmbProbe, TellsWhatWentWrong) {
    Props().setProperty("quorad.tcp.connect.timeout", "1");
    std::string error = "as it was";
    TestPeer peer(SOCK_STREAM);
    const auto probe = [&] { return TrySmbNegotiate(peer.socketAddress(), error); };

    std::thread server([&] {
        const int client = peer.accept();
        // Any byte is an answer.
        EXPECT_EQ(write(client, "?", 1), 1);
        char frame[100];
        EXPECT_EQ(read(client, frame, sizeof frame), 73);
        close(client);
    });
    EXPECT_EQ(probe(), 0);
    EXPECT_EQ(error, "as it was");
    server.join();

    EXPECT_EQ(probe(), ETIME);
    EXPECT_EQ(error, "Read failed: 62 Timer expired");
    close(peer.accept());

    std::thread closing([&] {
        const int client = peer.accept();
        char frame[100];
        EXPECT_EQ(read(client, frame, sizeof frame), 73);
        close(client);
    });
    EXPECT_EQ(probe(), 1);
    EXPECT_EQ(error, "Can't receive any samba negotiation response.");
    closing.join();

    peer.hangUp();
    EXPECT_EQ(probe(), 1);
    EXPECT_EQ(error, "Connect failed: 111 Connection refused");
}

TEST(SmbProbe, OffersTheDialectsThatAreAllowed) {
    NetBuf request;
    putSmbDialects(request);
    EXPECT_EQ(request.data(), "\x22\0\x02NT LM 0.12\0\x02SMB 2.002\0\x02SMB 2.???\0"s);
    Props().setProperty("smb.negotiate.smb2", "no");
    request.reset();
    putSmbDialects(request);
    EXPECT_EQ(request.data(), "\x0c\0\x02NT LM 0.12\0"s);
}

}  // namespace zorv
