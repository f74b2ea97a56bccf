#include "base/locate/network_state.h"

#include <gmock/gmock.h>

#include "base/dns/test_clock.h"

namespace zorv {
namespace {

using std::chrono::seconds;
using testing::HasSubstr;

DCInfoPtr makeDC(const std::string& name, bool up = true) {
    return std::make_shared<const DCInfo>(DCInfo{.up = up,
                                                 .name = name,
                                                 .pinged = monotonicNow(),
                                                 .ping = seconds(1),
                                                 .address = "10.1.2.3",
                                                 .forest = "corp.test",
                                                 .nbHost = "dc",
                                                 .site = "Here",
                                                 .flags = 0x1ac,
                                                 .blockedServices = 0x9});
}

TEST(NetworkState, ForgetsWhatWasNotMetForLong) {
    ShiftedClock clock;
    NetworkState state;
    state.setSiteMapEntry("Corp.Test", {.PreferredSite = "Here"});
    state.reportFailure("DC1");
    state.UpdateDCInfo(makeDC("dc1"));
    state.saveDCs("corp.test", {state.findDC("DC1")}, false);
    clock.advance(seconds(3590));
    state.UpdateDCInfo(makeDC("dc2"));
    state.purge();
    EXPECT_TRUE(state.findDC("dc1"));
    clock.advance(seconds(20));
    state.purge();
    EXPECT_FALSE(state.findDC("dc1"));
    // Whoever has it can go on using it.
    EXPECT_EQ(state.copyDomainMap().at("corp.test").dc->name, "dc1");
    EXPECT_TRUE(state.findDC("dc2"));

    state.flush();
    EXPECT_FALSE(state.findDC("dc2"));
    EXPECT_TRUE(state.copyDomainMap().empty());
    EXPECT_EQ(state.getSiteMapEntry("corp.test").PreferredSite, "Here");
    EXPECT_EQ(state.getDCStat("dc1").failures, 1);
}

TEST(NetworkState, ShowsAllItKnows) {
    NetworkState state;
    state.setSiteMapEntry("corp.test", {"Here", "There", ""});
    state.saveDCs("eu.corp.test", {makeDC("dc1")}, true);
    state.UpdateDCInfo(makeDC("dc1"));
    state.UpdateDCInfo(makeDC("dc2", false));
    state.reportSuccess("dc1");
    EXPECT_EQ(state.getSiteMapEntry("EU.corp.test").SubnetSite, "There");

    const std::string dump = state.dumpNetworkState();
    for (const char* part :
         {"===============Network State===================\nSite Map\n"
          " corp.test=>PreferredSite:Here, SubnetSite:There, NextClosestSite:\n"
          "Domain Map\n eu.corp.test\n\tdc:\tdc1\n\tgc:\tdc1\n\tforest:\tcorp.test\n"
          "\tstate:\talive\n\tswept:\t0 mins ago\n\n"
          "Domain Controllers\n dc1 (10.1.2.3)\n\tpinged:\t0 mins ago\n\tstate:\tup\n"
          "\tping:\t1.000000 secs\n\tforest:\tcorp.test\n\tnbhost:\tdc\n\tsite:\tHere\n"
          "\tflags:\tWCtKLG\n\tBlocked Services:\t LDAP KPasswd\n\n"
          " dc2 (10.1.2.3)\n\tpinged:\t0 mins ago\n\tstate:\tdown\n\n"
          "===============DC Statistics===================\n dc1\n\tLast Success:\t",
          "\tLast Failure:\t\n\tSuccesses:\t1\n\tFailures:\t0\n"})
        EXPECT_THAT(dump, HasSubstr(part));
}

}  // namespace
}  // namespace zorv
