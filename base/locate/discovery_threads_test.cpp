#include <gtest/gtest.h>

#include <functional>

#include "base/foundation/properties.h"
#include "base/locate/discovery.h"
#include "base/locate/network_state.h"
#include "base/locate/sites.h"
#include "base/locate/test_controllers.h"

namespace zorv {

// Whatever others do meanwhile, a search finds the controllers that are there.
TEST(DiscoveryThreads, ShareTheNetworkState) {
    std::ofstream("/etc/hosts") << "127.0.1.1 one\n127.0.1.2 two\n127.0.1.3 eu\n";
    Props().loadText(
        "dns.dc.corp.test: one two\ndns.dc.eu.corp.test: eu\n"
        "dc.fast.sweep.pattern: 10\ndc.deep.sweep.pattern: 10\n"
        "domain.live.cache.refresh: 0\n");
    const TestController one("127.0.1.1"), two("127.0.1.2", {.clientSite = "There"}),
        eu("127.0.1.3", {.domain = "eu.corp.test"});

    const auto search = [](const char* domain, GetDCFlags flags) {
        return [=] { EXPECT_FALSE(getDCsForDomain(domain, ServiceType::ldap, flags).empty()); };
    };
    const std::function<void()> tasks[] = {
        search("corp.test", GETDC_FLAGS_NONE),
        search("corp.test", GETDC_FLAGS_GET_ALL | GETDC_FLAGS_IGNORE_KSET),
        search("eu.corp.test", GETDC_FLAGS_DONT_READ_CACHE),
        [] { reportFailure("one"); },
        [] { reportSuccess("one"); },
        [] { EXPECT_TRUE(getDCInfo("two", Sniff::ifNeeded)->up); },
        [] { getPreferredSite("corp.test"); },
        [] { networkState().flush(); },
        [] { EXPECT_NE(networkState().dumpNetworkState(), ""); },
        refresh,
    };
    std::vector<std::jthread> threads;
    for (const auto& task : tasks)
        threads.emplace_back([&task] {
            for (int i = 0; i < 10; ++i) task();
        });
}

}  // namespace zorv
