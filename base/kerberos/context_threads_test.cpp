/*
 * Eight threads clone one shared context at the same time, and each then uses only its own clone
 * for a principal and a memory cache.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "base/foundation/files.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/context.h"

namespace zorv {
namespace {

TEST(SharedContext, ClonesForManyThreads) {
    writeFile("/etc/krb5.conf", "[libdefaults]\n  default_realm = CORP.TEST\n");
    const KerberosContext shared;
    // Declared after `shared`, so the threads are joined before the context they clone is
    // destroyed.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&shared] {
            for (int round = 0; round < 50; ++round) {
                const KerberosContext own = shared.clone();
                const KerberosPrincipal ann = parsePrincipal(own, "ann");
                const MemoryCCache cache(own, ann);
                EXPECT_EQ(GetUPN(own, cache.name()), "ann@CORP.TEST");
            }
        });
}

}  // namespace
}  // namespace zorv
