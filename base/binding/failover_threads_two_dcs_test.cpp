/*
 * Checks with two controllers of one domain that bindings move to the other controller when theirs
 * stops answering, and that searches which succeed meanwhile are complete. One test follows a
 * single binding step by step; the other keeps eight threads searching while the controllers are
 * stopped in turn. Both compare the number of users found with a fixed count. The administrator's
 * password comes from the environment.
 */
#include <gmock/gmock.h>
#include <ldap.h>

#include <atomic>
#include <thread>

#include "base/binding/ad_binding.h"
#include "base/binding/test_live_controller.h"
#include "base/foundation/properties.h"
#include "base/ldap/errors.h"
#include "base/ldap/paged_search.h"
#include "base/locate/startup.h"

namespace zorv {
namespace {

using std::chrono::seconds;

constexpr const char* DC1 = "dc1.corp.test";
constexpr const char* DC2 = "dc2.corp.test";
const ADTarget CORP{.domain = "corp.test"};

const SearchRequest USERS{.filter = "(cn=user010*)", .base = "OU=People,DC=corp,DC=test"};
constexpr size_t USER_COUNT = 10;

std::shared_ptr<ADBinding> administrator() {
    return std::make_shared<ADBinding>(CORP, "Administrator", Shredder(getenv("DOMAIN_PASSWORD")));
}

class FailoverInDomain : public testing::Test {
protected:
    static void SetUpTestSuite() { startLocating(); }

    const LiveController dc1{"DC1"}, dc2{"DC2"};
};

TEST_F(FailoverInDomain, FollowsAFailedOperation) {
    const auto binding = administrator();
    binding->connect(DC1);
    EXPECT_EQ(binding->search(USERS).size(), USER_COUNT);
    dc1.silence();
    const LDAPBinding::Timeout usual = binding->getSearchTimeout();
    binding->setSearchTimeout(seconds(2));
    try {
        // This search is expected to fail with a timeout, not to be repeated elsewhere; it is the
        // next one that must reach DC2.
        binding->search(USERS);
        ADD_FAILURE() << "worked";
    } catch (const LDAPException& e) {
        EXPECT_EQ(e.rc(), LDAP_TIMEOUT) << e.what();
    }
    binding->setSearchTimeout(usual);
    // Sooner than a new connection to the silent controller would be given up.
    const Deadline soon = Deadline::after(2 * binding->getTimeout());
    EXPECT_EQ(binding->search(USERS).size(), USER_COUNT);
    EXPECT_FALSE(soon.hasPassed());
    EXPECT_EQ(binding->getServer(), DC2);
    dc1.wake();
}

size_t searchByPages(const std::shared_ptr<ADBinding>& binding) {
    size_t count = 0;
    // Ten users in pages of three take at least four requests, so a failover can fall between two
    // pages. The last page is counted before done ends the loop.
    for (const auto users = binding->pagedSearch(3, USERS);; users->nextPage()) {
        count += users->objects.size();
        if (users->done) return count;
    }
}

TEST_F(FailoverInDomain, NeverShortensAnAnswer) {
    constexpr int THREADS = 8;
    std::array<std::atomic<int>, THREADS> successes{};
    std::atomic<bool> isOver{false};
    const auto shared = administrator();
    const auto searchOn = [&](int number) {
        // Half of them share a connection.
        const auto binding = number % 2 ? shared : std::make_shared<ADBinding>(CORP, *shared);
        while (!isOver) {
            try {
                // Each mix gets two threads: 0 and 4 page on their own binding, 1 and 5 page on
                // the shared one, 2 and 6 search at once on their own, 3 and 7 on the shared one.
                const size_t count =
                    number % 4 < 2 ? searchByPages(binding) : binding->search(USERS).size();
                EXPECT_EQ(count, USER_COUNT);
                EXPECT_EQ(binding->getDomain(), "CORP.TEST");
                ++successes[number];
            } catch (const ZORVException& e) {
                // A controller keeps few unfinished searches, and refuses the next page of one that
                // it has dropped for others.
                EXPECT_TRUE(isConnectionFailure(e) || e.rc() == LDAP_UNWILLING_TO_PERFORM)
                    << e.what();
            }
        }
    };
    const auto awaitAll = [&] {
        const Deadline deadline = Deadline::after(seconds(60));
        for (std::atomic<int>& count : successes) {
            const int before = count;
            // The first new success may come from a search begun before the controllers changed;
            // the second began afterwards. All threads share one deadline, so a stuck thread fails
            // the test instead of hanging it here.
            while (count < before + 2 && !deadline.hasPassed())
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            EXPECT_GE(count, before + 2);
        }
    };
    std::vector<std::jthread> threads;
    for (int i = 0; i < THREADS; ++i) threads.emplace_back(searchOn, i);
    awaitAll();
    dc1.stop();
    awaitAll();
    // DC1 returns before DC2 stops, so that the bindings have somewhere to go.
    dc1.start();
    dc2.stop();
    awaitAll();
    // The threads are joined when the vector is destroyed, which would never end without this.
    isOver = true;
}

}  // namespace
}  // namespace zorv
