#include "base/system/sockaddr.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

static SockAddr parse(const char* text) {
    in_addr v4;
    if (inet_pton(AF_INET, text, &v4) == 1) return SockAddr(v4);
    in6_addr v6;
    EXPECT_EQ(inet_pton(AF_INET6, text, &v6), 1);
    return SockAddr(v6);
}

TEST(SockAddr, MasksToItsNetwork) {
    const struct {
        const char* address;
        size_t prefix;
        const char* network;
    } cases[] = {
        {"192.168.5.77", 24, "192.168.5.0"},   {"192.168.5.77", 20, "192.168.0.0"},
        {"192.168.5.77", 0, "0.0.0.0"},        {"192.168.5.77", 32, "192.168.5.77"},
        {"192.168.5.77", 200, "192.168.5.77"}, {"2001:db8:1:2::9", 47, "2001:db8::"},
    };
    for (const auto& c : cases) EXPECT_EQ(parse(c.address).maskTo(c.prefix).toString(), c.network);
    EXPECT_TRUE(parse("10.1.2.3").sameNetwork(16, parse("10.1.9.9")));
    EXPECT_FALSE(parse("10.1.2.3").sameNetwork(24, parse("10.1.9.9")));
    EXPECT_FALSE(parse("0.0.0.0").sameNetwork(0, parse("::")));
}

TEST(SockAddr, KnowsWhetherItHoldsAnAddress) {
    EXPECT_EQ(SockAddr().toString(), "0.0.0.0");
    EXPECT_TRUE(SockAddr().isAny());
    EXPECT_TRUE(parse("::").isAny());
    EXPECT_FALSE(parse("10.0.0.0").isAny());
    EXPECT_TRUE(SockAddr().equals(SockAddr(sockaddr{.sa_family = AF_UNIX, .sa_data = "/x"})));
}

TEST(SockAddr, FindsItsName) {
    EXPECT_EQ(parse("127.0.0.1").hostName(), "localhost");
    EXPECT_EQ(parse("192.0.2.1").hostName(), "");
    EXPECT_EQ(SockAddr().hostName(), "");
}
