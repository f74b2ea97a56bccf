#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "base/foundation/exception.h"
#include "base/ldap/ldap_binding.h"
#include "base/ldap/test_slapd.h"

namespace zorv {

TEST(LDAPBindingThreads, ShareOneConnection) {
    const TestSlapd slapd;
    LDAPBinding binding;
    binding.openConnection("127.0.0.1");
    std::atomic<int> found = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&, i] {
            for (int round = 0; round < 50; ++round) {
                const std::string dn = i % 2 ? "dc=example,dc=test" : "ou=many,dc=example,dc=test";
                found += binding.fetch({.dn = dn}).dn() == dn;
                if (i != 0) continue;
                const ExtendedTimeoutLock longer(binding);
                binding.openConnection("127.0.0.1");
            }
        });
    while (found < 4 * 50 && binding.getPort() == 389) binding.setServer(binding.getServer());
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(found, 4 * 50);
}

}  // namespace zorv
