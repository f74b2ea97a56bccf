#include "base/system/netaddr.h"

#include <gtest/gtest.h>

#include "base/foundation/exception.h"

namespace zorv {

TEST(NetAddr, ReadsAddressAndPort) {
    const struct {
        std::string_view text, address;
        uint16_t port;
    } cases[] = {
        {"10.1.2.3", "10.1.2.3", 0},          {"10.1.2.3:389", "10.1.2.3", 389},
        {"10.1.2.3:", "10.1.2.3", 0},         {"10.1.2.3:abc", "10.1.2.3", 0},
        {"10.1.2.3:70000", "10.1.2.3", 4464}, {"10.1", "10.0.0.1", 0},
    };
    for (const auto& c : cases) {
        NetAddr address;
        address.init(NetAddr::IPv4, c.text);
        EXPECT_EQ(address.toString(), c.address) << c.text;
        EXPECT_EQ(address.getPort(), c.port) << c.text;
        EXPECT_EQ(address.getLength(), 4u);
        EXPECT_EQ(address.getAddr().sin_port, htons(c.port));
    }
}

TEST(NetAddr, RefusesWhatItCannotHold) {
    const auto code = [](auto init) {
        try {
            NetAddr address;
            init(address);
        } catch (const NetAddrException& e) {
            return e.rc();
        } catch (const BadDataException&) {
            return -1;
        }
        return 0;
    };
    EXPECT_EQ(code([](NetAddr& a) { a.init(NetAddr::IPv4, "dc1.corp.test:80"); }), 1);
    EXPECT_EQ(code([](NetAddr& a) { a.init(NetAddr::IPv4, "\x7f\0\0\x01", 0); }), 2);
    EXPECT_EQ(code([](NetAddr& a) { a.init(NetAddr::IPv4, "0123456789abcdef", 16); }), 2);
    EXPECT_EQ(code([](NetAddr& a) { a.init(NetAddr::IPv4, "\x7f\0\0\x01", 4); }), 0);
    EXPECT_EQ(code([](NetAddr& a) { a.init(NetAddr::IPv6, "0123456789abcdef", 16); }), -1);
    EXPECT_EQ(code([](NetAddr& a) {
                  EXPECT_THROW(a.init(NetAddr::IPv6, "::1"), BadDataException);
                  EXPECT_EQ(a.getType(), NetAddr::IPv6);
                  EXPECT_THROW(a.toString(), BadDataException);
                  a.getAddr();
              }),
              3);
}

}  // namespace zorv
