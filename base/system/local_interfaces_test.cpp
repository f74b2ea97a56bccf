/*
 * Creates virtual interfaces in different states and compares the listing for each filter. It
 * needs the right to configure the network, and a system that has no interface address but the
 * loopback's at the start.
 */
#include "base/system/local_interfaces.h"

#include <gtest/gtest.h>
#include <net/if.h>

#include <cstdlib>

namespace zorv {

// Makes one line for each address, so a failed comparison shows the whole list, its order
// included.
static std::string listed(InterfaceState state, bool withIPv6) {
    std::string text;
    for (const LocalInterface& i : getLocalInterfaces(state, withIPv6))
        text += i.name + " " + i.address.toString() + " " + i.netmask.toString() + "\n";
    return text;
}

// Three interfaces: one in use, one whose cable is not plugged in at the other end, one switched
// off.
constexpr const char* PLUG_IN = R"(set -e
ip link add up0 type veth peer name far0
ip link add loose0 type veth peer name down0
ip link set up0 addrgenmode none
ip link set far0 addrgenmode none
ip addr add 10.9.0.1/20 dev up0
ip addr add 10.9.0.2/20 dev up0
ip addr add 2001:db8::1/64 dev up0 nodad
ip addr add 10.8.0.1/24 dev loose0
ip addr add 10.7.0.1/32 dev down0
ip link set far0 up
ip link set loose0 up
ip link set up0 up
)";

TEST(LocalInterfaces, AreListedByState) {
    EXPECT_EQ(listed(InterfaceState::any, true), "");
    EXPECT_FALSE(hasActiveInterface());

    ASSERT_EQ(system(PLUG_IN), 0);
    const std::string used = "up0 10.9.0.1 255.255.240.0\nup0 10.9.0.2 255.255.240.0\n";
    const std::string loose = "loose0 10.8.0.1 255.255.255.0\n";
    const std::string down = "down0 10.7.0.1 255.255.255.255\n";
    const std::string ipv6 = "up0 2001:db8::1 ffff:ffff:ffff:ffff::\n";
    // The expected order is the system's, in which down0 precedes loose0, although the script
    // names loose0 first.
    EXPECT_EQ(listed(InterfaceState::any, false), used + down + loose);
    EXPECT_EQ(listed(InterfaceState::up, false), used + loose);
    // Equals the list for `up`: loose0 is up but not running, because its peer is off, and one of
    // the two flags is enough.
    EXPECT_EQ(listed(InterfaceState::upOrRunning, false), used + loose);
    EXPECT_EQ(listed(InterfaceState::running, false), used);
    EXPECT_EQ(listed(InterfaceState::running, true), used + ipv6);
    EXPECT_TRUE(hasActiveInterface());
}

}  // namespace zorv
