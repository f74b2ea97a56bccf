#include "base/dns/looker.h"

#include <gmock/gmock.h>

#include <mutex>
#include <set>

#include "base/dns/test_server.h"
#include "base/foundation/properties.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using namespace std::chrono_literals;
using Answers = std::vector<std::string>;

constexpr const char* SERVER = "127.0.0.2";

NSLooker udpLooker() { return NSLooker(SERVER, 1s, DnsTransport::udp); }
NSLooker tcpLooker() { return NSLooker(SERVER, 1s, DnsTransport::tcp); }

std::string address(std::string_view question, const std::string& value) {
    return TestReply(question).addAddress("host.a", value).bytes();
}

TEST(NSLooker, PassesOverWhatIsNoAnswer) {
    const ScriptedServer server(SERVER, [](std::string_view question, DnsTransport) {
        std::string otherId(question);
        otherId[0] ^= 1;
        std::string otherQuestion(question);
        otherQuestion[13] ^= 1;
        const std::string right = address(question, "10.0.0.1");
        std::string loop = right;
        loop.replace(loop.find("\4host", 20), 2, "\xC0\x1e");
        return Answers{address(otherId, "10.6.6.6"),
                       address(otherQuestion, "10.6.6.6"),
                       std::string(question),
                       right.substr(0, right.size() - 2),
                       loop,
                       "",
                       right};
    });
    // The first datagram may not wait for the others, so each try meets them all.
    for (auto transport : {DnsTransport::udp, DnsTransport::tcp}) {
        NSLooker looker(SERVER, 1s, transport);
        const HostentPtr host = looker.lookup("host.a", true);
        ASSERT_TRUE(host);
        EXPECT_THAT(host->addresses, ElementsAre("10.0.0.1"));
        EXPECT_EQ(looker.status(), NSLooker::NO_ERROR);
    }
    EXPECT_EQ(server.questions(), 2U);
}

TEST(NSLooker, TellsTheThreeAnswersApart) {
    const ScriptedServer server(SERVER, [](std::string_view question, DnsTransport) {
        const int code = question.find("none") != question.npos     ? NSLooker::NO_SUCH_NAME
                         : question.find("broken") != question.npos ? NSLooker::SERVER_FAILURE
                                                                    : NSLooker::NO_ERROR;
        return Answers{TestReply(question, code).bytes()};
    });
    NSLooker looker = udpLooker();
    const HostentPtr empty = looker.lookup("empty.a", true);
    ASSERT_TRUE(empty);
    EXPECT_THAT(empty->addresses, IsEmpty());
    EXPECT_FALSE(looker.lookup("none.a", true));
    EXPECT_EQ(looker.status(), NSLooker::NO_SUCH_NAME);
    EXPECT_FALSE(looker.lookup("broken.a", true));
    EXPECT_EQ(looker.status(), NSLooker::SERVER_FAILURE);

    EXPECT_THAT(looker.lookupSrv("_ldap._tcp.none.a", true), IsEmpty());
    EXPECT_EQ(looker.status(), NSLooker::NO_SUCH_NAME);
    EXPECT_FALSE(looker.lookupPtr("10.0.0.1", true));
}

TEST(NSLooker, TriesAsOftenAsItHasTimeouts) {
    std::mutex mutex;
    std::set<std::string> ids;
    const ScriptedServer server(SERVER, [&](std::string_view question, DnsTransport) {
        const std::lock_guard hold(mutex);
        ids.emplace(question.substr(0, 2));
        return Answers{"stray"};
    });
    const auto start = monotonicNow();
    NSLooker looker(SERVER, {1s, 1s}, DnsTransport::udp);
    EXPECT_THROW(looker.lookup("host.a", true), TimeoutException);
    EXPECT_EQ(looker.status(), NSLooker::TIMED_OUT);
    const auto elapsed = monotonicNow() - start;
    EXPECT_GE(elapsed, 2s);
    EXPECT_LT(elapsed, 2500ms);
    EXPECT_EQ(ids.size(), 2U);
}

TEST(NSLooker, EndsAtTheCallersDeadline) {
    const ScriptedServer server(SERVER, [](std::string_view, DnsTransport) { return Answers{}; });
    for (const auto transport : {DnsTransport::udp, DnsTransport::tcp}) {
        const auto start = monotonicNow();
        NSLooker looker(SERVER, {5s, 5s}, transport);
        EXPECT_THROW(looker.lookup("host.a", true, Deadline::after(100ms)), TimeoutException);
        EXPECT_LT(monotonicNow() - start, 1s);
    }
}

TEST(NSLooker, SaysAtOnceThatNobodyListens) {
    NSLooker looker("127.0.0.9", 5s, DnsTransport::udp);
    const auto start = monotonicNow();
    EXPECT_THROW(looker.lookup("host.a", true), BSDSocketsException);
    EXPECT_LT(monotonicNow() - start, 1s);
    EXPECT_EQ(looker.status(), NSLooker::FAILED);
}

TEST(NSLooker, AsksForTcpWhenTheAnswerWasCut) {
    const ScriptedServer server(SERVER, [](std::string_view question, DnsTransport transport) {
        TestReply reply(question, 0, transport == DnsTransport::udp);
        for (int i = 0; i < 100; ++i) reply.addAddress("host.a", "10.0.0." + std::to_string(i));
        return Answers{reply.bytes().substr(0, transport == DnsTransport::udp ? 500 : 65535)};
    });
    NSLooker udp = udpLooker();
    EXPECT_THROW(udp.lookup("host.a", true), TryAgainException);
    EXPECT_EQ(udp.status(), NSLooker::TRUNCATED);
    NSLooker tcp = tcpLooker();
    EXPECT_EQ(tcp.lookup("host.a", true)->addresses.size(), 100U);
}

TEST(NSLooker, AsksForTheConfiguredSites) {
    std::mutex mutex;
    std::vector<std::string> asked;
    const ScriptedServer server(SERVER, [&](std::string_view question, DnsTransport) {
        const std::string name = TestReply::nameAsked(question);
        const std::lock_guard hold(mutex);
        asked.push_back(name);
        const bool second = name.find("second") != name.npos;
        TestReply reply(question, second ? NSLooker::NO_ERROR : NSLooker::NO_SUCH_NAME);
        if (second) reply.addService(name, "dc.a.test", 389);
        return Answers{reply.bytes()};
    });
    NSLooker looker = udpLooker();
    Props().loadText("quorad.lookup.sites: other\n");
    Props().loadText("quorad.lookup.sites.a.test: first second\n");
    EXPECT_EQ(looker.lookupSrv("_ldap._tcp.A.test", true).size(), 1U);
    EXPECT_EQ(looker.status(), NSLooker::NO_ERROR);
    looker.lookupSrv("_ldap._tcp.mine._Sites.a.test", true);
    looker.lookupSrv("_ldap._tcp.b.test", true);
    EXPECT_THAT(asked,
                ElementsAre("_ldap._tcp.first._sites.A.test", "_ldap._tcp.second._sites.A.test",
                            "_ldap._tcp.mine._Sites.a.test", "_ldap._tcp.other._sites.b.test"));
    EXPECT_THROW(looker.lookupSrv("_ldap._tcp", true), BadDataException);
    EXPECT_EQ(looker.status(), NSLooker::UNUSABLE_NAME);
}

TEST(NSLooker, AsksForTheReversedAddress) {
    const ScriptedServer server(SERVER, [](std::string_view question, DnsTransport) {
        const std::string name = TestReply::nameAsked(question);
        return Answers{
            TestReply(question).add(name, DnsType::PTR, TestReply::encodedName(name)).bytes()};
    });
    NSLooker looker = udpLooker();
    const HostentPtr host = looker.lookupPtr("10.1.2.3", true);
    ASSERT_TRUE(host);
    EXPECT_EQ(host->name, "3.2.1.10.in-addr.arpa");
    EXPECT_THAT(host->addresses, ElementsAre("10.1.2.3"));
}

TEST(NSLooker, EndsInTimeWhileThePeerKeepsSending) {
    const Descriptor listener = listenAt(SERVER, 53, SOCK_STREAM);
    const Deadline tired = Deadline::after(20s);
    const std::jthread flood([&] {
        const Descriptor client(accept(listener, nullptr, nullptr));
        const std::string emptyMessages(1 << 16, '\0');
        while (!tired.hasPassed() &&
               send(client, emptyMessages.data(), emptyMessages.size(), MSG_NOSIGNAL) > 0) {
        }
    });
    EXPECT_THROW(tcpLooker().lookup("host.a", true, Deadline::after(200ms)), TimeoutException);
    EXPECT_FALSE(tired.hasPassed());
}

}  // namespace
}  // namespace zorv
