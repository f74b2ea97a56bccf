// Against servers that are slow about some names, fail on them, or are gone.

#include <gmock/gmock.h>

#include "base/dns/lookup.h"
#include "base/dns/servers.h"
#include "base/dns/test_clock.h"
#include "base/dns/test_server.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/foundation/setting.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using namespace std::chrono_literals;
using Answers = std::vector<std::string>;

// Only the inside server knows this host, so finding it proves that the inside server was asked
// and gave the answer.
constexpr const char* DC1 = "dc1.corp.test";

// The domain's own server, whose forwarder is dead, and an outside one that knows nothing of the
// domain.
class DnsTrouble : public testing::Test {
protected:
    void useServers(const std::string& servers) {
        Props().loadText("dns.udp.timeouts: 1\ndns.search: corp.test\ndns.servers: " + servers);
        // A favorite stored by an earlier sweep would move to the front when the list is read, and
        // the check below could then find another server first.
        saveSetting("dns.server", "", SettingAccess::open);
        flushDnsServers();
        EXPECT_EQ(FindGoodDnsServer(false), "127.0.0.2");
    }

    Answers answerInside(std::string_view question) const {
        const std::string name = TestReply::nameAsked(question);
        // Silence, unlike the failure reply further down, makes the look-up wait for its time-out
        // and then probe whether the server is alive at all.
        if (isInsideDown || name.ends_with(".slow")) return {};
        if (name.ends_with(".corp.test"))
            return {TestReply(question).addAddress(name, address.load()).bytes()};
        return {TestReply(question, NSLooker::SERVER_FAILURE).bytes()};
    }
    static Answers answerOutside(std::string_view question, DnsTransport) {
        const std::string name = TestReply::nameAsked(question);
        if (name == "www.test") return {TestReply(question).addAddress(name, "10.9.9.9").bytes()};
        // The outside server denies the domain's names, so a look-up that passes over the inside
        // server gets a wrong "no such name".
        return {TestReply(question, NSLooker::NO_SUCH_NAME).bytes()};
    }

    ShiftedClock clock;
    // The handler of `inside` reads this flag and the address. Both are declared before it and so
    // are destroyed after it.
    std::atomic<bool> isInsideDown = false;
    std::atomic<const char*> address = "10.0.0.1";
    const ScriptedServer inside{"127.0.0.2", [this](std::string_view question, DnsTransport) {
                                    return answerInside(question);
                                }};
    const ScriptedServer outside{"127.0.0.3", answerOutside};
};

// After the silence about a.slow, the probe finds the inside server alive, so it keeps its place
// and still answers for DC1. With that server alone, a silent name means "try again" and not that
// DNS is down.
TEST_F(DnsTrouble, OneSlowNameTakesNoServerOut) {
    useServers("127.0.0.2 127.0.0.3");
    EXPECT_FALSE(queryHost("a.slow", RouteCheck::no));
    EXPECT_TRUE(queryHost(DC1, RouteCheck::no));

    useServers("127.0.0.2");
    for (const char* name : {"a.slow", "b.slow"})
        EXPECT_THROW(queryHost(name, RouteCheck::no), TryAgainException);
    EXPECT_TRUE(queryHost(DC1, RouteCheck::no));
}

TEST_F(DnsTrouble, NoSuchNameIsNotKeptWhileAServerIsSilent) {
    useServers("127.0.0.2 127.0.0.3");
    isInsideDown = true;
    // First it is silent, then it is left out.
    for (const char* name : {DC1, "dc2.corp.test"}) EXPECT_FALSE(queryHost(name, RouteCheck::no));
    isInsideDown = false;
    // This passes the default 60 seconds after which next() probes a dead server again. Both names
    // are found then only if the earlier denials were not cached.
    clock.advance(61s);
    for (const char* name : {DC1, "dc2.corp.test"}) EXPECT_TRUE(queryHost(name, RouteCheck::no));
}

TEST_F(DnsTrouble, ADeadServerLeavesTimeForTheNext) {
    useServers("127.0.0.2 127.0.0.3");
    Props().loadText("dns.udp.timeouts: 1 2 4");
    isInsideDown = true;
    // The time-outs add up to 7 seconds, more than the deadline of 5. The silent server gets only
    // a share of that, so the outside one can still answer and become the favorite.
    EXPECT_TRUE(queryHost("www.test", RouteCheck::no, Deadline::after(5s)));
    EXPECT_EQ(FindGoodDnsServer(false), "127.0.0.3");
}

TEST_F(DnsTrouble, AShortNameFollowsItsHostWhereSingleLabelsFail) {
    useServers("127.0.0.2");
    const auto queue = getTimeQueue("bg-MAIN", true);
    const auto lookUp = [] { return IntegratedLookup("dc1", LookupBy::name, RouteCheck::no); };
    EXPECT_THROW(queryHost("dc1", RouteCheck::no), TryAgainException);
    EXPECT_THAT(lookUp()->addresses, ElementsAre("10.0.0.1"));
    address = "10.0.0.2";
    // The short name is renewed first, and the full one after it.
    for (int round = 0; round < 3; ++round) {
        // Each round ages the cached answers, looks the name up again and empties the queue, so
        // that queued work is done before the next round.
        clock.advance(400s);
        lookUp();
        while (!queue->isEmpty()) queue->runQueue(Deadline::after(0s));
    }
    EXPECT_THAT(lookUp()->addresses, ElementsAre("10.0.0.2"));
}

}  // namespace
}  // namespace zorv
