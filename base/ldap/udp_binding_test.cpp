#include "base/ldap/udp_binding.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <ldap.h>

#include "base/foundation/exception.h"
#include "base/ldap/errors.h"
#include "base/ldap/slots.h"
#include "base/ldap/test_directory.h"
#include "safe/clock.h"

namespace zorv {

using testing::HasSubstr;

namespace {

using Reply = ScriptedDirectory::Reply;

Reply rootDse(char id, const std::string& name) {
    return {{ber::entry(id, "", {{"dnsHostName", {name}}}), ber::searchDone(id)}};
}

std::string hostNameAt(UDPBinding& binding) { return binding.fetch({}).getString("dnsHostName"); }

}  // namespace

TEST(UDPBinding, AsksForTheRoot) {
    bool plainFilter = false;
    ScriptedDirectory server([&](std::string_view request, char id) {
        plainFilter = request.find("CNF") == request.npos;
        // Both messages in one datagram are as good.
        const Reply reply = rootDse(id, "dc1");
        return Reply{{reply.pieces[0] + reply.pieces[1]}};
    });
    UDPBinding binding("localhost");
    for (int i = 0; i < 3; ++i) EXPECT_EQ(hostNameAt(binding), "dc1");
    EXPECT_TRUE(plainFilter);
    EXPECT_EQ(binding.search({}).size(), 1);
    EXPECT_EQ(binding.getServer(), "localhost");
}

TEST(UDPBinding, ListensToTheServerOnly) {
    const Descriptor server = listenAt("127.0.0.1", LDAP_PORT, SOCK_DGRAM);
    std::thread answering([&] {
        char request[1024];
        sockaddr_in client{};
        socklen_t size = sizeof client;
        auto* to = reinterpret_cast<sockaddr*>(&client);
        ASSERT_GT(recvfrom(server, request, sizeof request, 0, to, &size), 0);
        const Descriptor stranger(socket(AF_INET, SOCK_DGRAM, 0));
        const Reply answers[] = {rootDse(request[4], "stranger"), rootDse(request[4], "dc1")};
        for (const std::string& datagram : answers[0].pieces)
            sendto(stranger, datagram.data(), datagram.size(), 0, to, size);
        // Neither an empty datagram nor an answer to something else says anything.
        sendto(server, "", 0, 0, to, size);
        for (const std::string& datagram : rootDse(99, "other").pieces)
            sendto(server, datagram.data(), datagram.size(), 0, to, size);
        for (const std::string& datagram : answers[1].pieces)
            sendto(server, datagram.data(), datagram.size(), 0, to, size);
    });
    UDPBinding binding("127.0.0.1");
    EXPECT_EQ(hostNameAt(binding), "dc1");
    answering.join();
}

TEST(UDPBinding, EndsInTime) {
    const struct {
        const char* server;
        Reply reply;
        int code;
        const char* reason;
    } cases[] = {
        {"127.0.0.1", {}, LDAP_TIMEOUT, "Timed out"},
        {"127.0.0.1", {{ber::entry(1, "", {}).substr(0, 5)}}, LDAP_TIMEOUT, "Timed out"},
        {"127.0.0.9", {}, LDAP_SERVER_DOWN, "Connection refused"},
    };
    for (const auto& c : cases) {
        ScriptedDirectory server([&](std::string_view, char) { return c.reply; });
        UDPBinding binding(c.server);
        binding.setTimeout(std::chrono::milliseconds(150));
        const auto start = monotonicNow();
        try {
            binding.fetch({});
            ADD_FAILURE();
        } catch (const LDAPException& e) {
            EXPECT_EQ(e.rc(), c.code);
            EXPECT_THAT(e.what(), HasSubstr(c.reason));
            EXPECT_TRUE(isConnectionFailure(e));
        }
        EXPECT_LT(monotonicNow() - start, std::chrono::seconds(2));
    }
}

TEST(UDPBinding, GoesWhereTheServerAnsweredLast) {
    ScriptedDirectory server([](std::string_view, char id) { return rootDse(id, "dc7"); },
                             "127.0.0.7");
    lastKnownAddressSlot().fill([](const std::string&) { return "127.0.0.7"; });
    UDPBinding binding("dc7.example.test");
    EXPECT_EQ(hostNameAt(binding), "dc7");
    EXPECT_EQ(binding.getServer(), "dc7.example.test");
    lastKnownAddressSlot().fill(nullptr);
}

}  // namespace zorv
