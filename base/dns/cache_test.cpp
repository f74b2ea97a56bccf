/*
 * Exercises the cache through the ordinary query functions against a scripted server, and tells
 * cached answers from new ones by the number of questions that server received. A shifted clock
 * replaces waiting. Tests of old answers create the "bg-MAIN" queue and run it by hand, so a
 * renewal happens at a known point; they remove the queue at the end, because its mere existence
 * changes what an expired record does in the other tests.
 */
#include "base/dns/cache.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <optional>

#include "base/dns/servers.h"
#include "base/dns/test_clock.h"
#include "base/dns/test_server.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/foundation/text.h"
#include "base/foundation/thread.h"
#include "base/system/test_peer.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using namespace std::chrono_literals;
using Answers = std::vector<std::string>;

constexpr RouteCheck ANY = RouteCheck::no;

// A server that knows a.test, gives a.test's address another last number each time, and counts.
class Cache : public testing::Test {
protected:
    // The count is taken after the look-up of "first", so the questions that one needed are left
    // out of `asked`. It leaves a negative record behind, which shows up in the dump below.
    void SetUp() override {
        Props().loadText("dns.servers: 127.0.0.2\ndns.cache.negative: yes\n");
        flushDnsServers();
        queryHost("first", ANY);
        before = server.questions();
    }
    unsigned asked() const { return server.questions() - before; }

    static Answers answer(std::string_view question, DnsTransport) {
        // The count runs on across the tests, so they compare addresses with earlier ones instead
        // of expecting fixed numbers.
        static std::atomic<int> count{0};
        const std::string name = TestReply::nameAsked(question);
        // Reads the name while the renewal's own question is still open. The expired record
        // answers it, so the server isn't asked from inside its own answer, but another renewal
        // gets posted.
        if (isReadMeanwhile) queryHost(name, ANY);
        if (name == "a.test")
            return {TestReply(question).addAddress(name, VS("10.0.0.%d", ++count)).bytes()};
        if (name == "two.test")
            return {TestReply(question)
                        .addAddress(name, "127.0.0.9")
                        .addAddress(name, "127.0.0.1")
                        .bytes()};
        if (name == "_ldap._tcp.test")
            return {TestReply(question)
                        .addService(name, "two.test", 389)
                        .addAddress("two.test", "127.0.0.9", TestSection::additional)
                        .addAddress("two.test", "127.0.0.1", TestSection::additional)
                        .bytes()};
        return {TestReply(question, NSLooker::NO_SUCH_NAME).bytes()};
    }

    static inline std::atomic<bool> isReadMeanwhile = false;

    ShiftedClock clock;
    const ScriptedServer server{"127.0.0.2", answer};
    unsigned before = 0;
};

TEST_F(Cache, AnswersUntilTheTimeoutWhateverTheCase) {
    const HostentPtr first = queryHost("a.test", ANY);
    clock.advance(299s);
    // At 299 of 300 seconds the very same object comes back, though the name is written
    // differently.
    EXPECT_EQ(queryHost("A.Test", ANY), first);
    EXPECT_FALSE(queryHost("none.test", ANY));
    EXPECT_FALSE(queryHost("none.test", ANY));
    // One question for a.test and one for none.test, whose negative answer was kept.
    EXPECT_EQ(asked(), 2U);
    // Now 301 seconds have passed and there is no queue, so the next look-up asks. Its record gets
    // the new timeout of 60 seconds and is expired 61 seconds later, which makes four questions.
    clock.advance(2s);
    Props().loadText("dns.cache.timeout: 1m\n");
    EXPECT_NE(queryHost("a.test", ANY)->addresses, first->addresses);
    clock.advance(61s);
    queryHost("a.test", ANY);
    EXPECT_EQ(asked(), 4U);
    // Settings outlast a test, and `SetUp` doesn't reset this one.
    Props().loadText("dns.cache.timeout:\n");
}

TEST_F(Cache, KeepsNoNegativeAnswersWhenToldSo) {
    Props().loadText("dns.cache.negative: No\n");
    EXPECT_FALSE(queryHost("none.test", ANY));
    EXPECT_FALSE(queryHost("none.test", ANY));
    EXPECT_EQ(asked(), 2U);
}

TEST_F(Cache, GivesOldAnswersWhileTheBackgroundQueueRenewsThem) {
    const std::shared_ptr<TimeQueue> queue = getTimeQueue("bg-MAIN", true);
    const HostentPtr first = queryHost("a.test", ANY);
    clock.advance(400s);
    EXPECT_EQ(queryHost("a.test", ANY), first);
    EXPECT_EQ(queryHost("a.test", ANY), first);
    // Both look-ups at 400 seconds got the old answer, and the renewal is only posted so far.
    EXPECT_EQ(asked(), 1U);
    queue->runQueue(Deadline::after(0s));
    EXPECT_EQ(asked(), 2U);
    EXPECT_NE(queryHost("a.test", ANY), first);
    EXPECT_EQ(asked(), 2U);

    // Whoever asks while the renewal is under way starts no second one.
    clock.advance(400s);
    queryHost("a.test", ANY);
    isReadMeanwhile = true;
    queue->runQueue(Deadline::after(0s));
    isReadMeanwhile = false;
    // Runs the renewal posted during the first one. It finds a fresh record and asks nothing, so
    // the total is three, not four.
    queue->runQueue(Deadline::after(0s));
    EXPECT_EQ(asked(), 3U);

    // A program that ends is content with old answers too.
    clock.advance(400s);
    Thread nobody;
    // The queue now takes no events but can still be found, which is enough for `renewLater` to
    // let the old answer pass.
    queue->shutdown(nobody);
    EXPECT_TRUE(queryHost("a.test", ANY));
    EXPECT_EQ(asked(), 3U);
    delRunQueue("bg-MAIN", nobody);
}

TEST_F(Cache, DropsARemovedNameThoughNegativeAnswersAreNotKept) {
    Props().loadText("dns.cache.negative: no\n");
    const std::shared_ptr<TimeQueue> queue = getTimeQueue("bg-MAIN", true);
    // Plants an answer for a name the server denies, as if the name had existed until now.
    dnsCache().write(DnsCache::Kind::host, "removed.test", {queryHost("a.test", ANY)});
    clock.advance(400s);
    EXPECT_TRUE(queryHost("removed.test", ANY));
    // The renewal learns that the name is gone, `write` refuses to store that, and `renew` erases
    // the record. Otherwise the old addresses would be given again.
    queue->runQueue(Deadline::after(0s));
    EXPECT_FALSE(queryHost("removed.test", ANY));
    Thread nobody;
    delRunQueue("bg-MAIN", nobody);
}

TEST_F(Cache, PrefersAddressesThatAcceptConnections) {
    TestPeer peer(SOCK_STREAM);
    Props().loadText(VS("dns.route.check.port: 1 %d\ndns.route.check.port.max: 1\n", peer.port()));
    EXPECT_THAT(queryHost("two.test", ANY)->addresses, ElementsAre("127.0.0.9", "127.0.0.1"));
    EXPECT_THAT(queryHost("two.test", RouteCheck::yes)->addresses, ElementsAre("127.0.0.1"));
    // The checked list has replaced the full one in the cache, so a look-up without the check sees
    // it too.
    EXPECT_THAT(queryHost("two.test", ANY)->addresses, ElementsAre("127.0.0.1"));
    EXPECT_EQ(asked(), 1U);

    // A host that offers none of these services has its addresses all the same.
    peer.hangUp();
    EXPECT_EQ(queryHost("two.test", RouteCheck::yes, Deadline::never(), CacheUse::bypass)
                  ->addresses.size(),
              2U);
}

TEST_F(Cache, KeepsCheckedAddressesNoLongerThanOthers) {
    const HostentPtr first = queryHost("a.test", ANY);
    clock.advance(200s);
    EXPECT_EQ(queryHost("a.test", RouteCheck::yes), first);
    // The record is 400 seconds old by now, but only 200 have passed since the check. A new answer
    // shows that the check did not restart the lifetime.
    clock.advance(200s);
    EXPECT_NE(queryHost("a.test", RouteCheck::yes)->addresses, first->addresses);
}

TEST_F(Cache, TakesTheAddressesThatCameWithServices) {
    EXPECT_EQ(querySrvRecords("_ldap._tcp.test")->size(), 1U);
    EXPECT_THAT(queryHost("two.test", ANY)->addresses, ElementsAre("127.0.0.9", "127.0.0.1"));
    // The host's addresses came in the additional section of the service answer and were stored as
    // a record of their own.
    EXPECT_EQ(asked(), 1U);
    std::string text;
    dnsCache().dumpCache(text);
    EXPECT_EQ(text,
              "=======DNS Cache contents==========\n"
              " Hfirst=>\n"
              " Htwo.test=>two.test 127.0.0.9:127.0.0.1\n"
              " S_ldap._tcp.test=>two.test:389:100:0\n");
}

TEST_F(Cache, StaysSmall) {
    for (int i = 0; i < 25000; ++i) dnsCache().write(DnsCache::Kind::host, std::to_string(i), {});
    std::string text;
    dnsCache().dumpCache(text);
    // At most 10000 records, and one line for the heading.
    EXPECT_LE(std::ranges::count(text, '\n'), 10001);
}

}  // namespace
}  // namespace zorv
