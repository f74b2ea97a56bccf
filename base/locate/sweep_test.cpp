#include "base/locate/sweep.h"

#include <gmock/gmock.h>

#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/locate/network_state.h"
#include "base/locate/slots.h"
#include "base/locate/sniffing.h"
#include "base/locate/test_controllers.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using std::chrono::milliseconds;
using std::chrono::seconds;

// "a" to "j" have the addresses 127.0.1.1 to 127.0.1.10.
class SweepTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        std::ofstream hosts("/etc/hosts");
        for (char name = 'a'; name <= 'j'; ++name) hosts << addressOf(name) << " " << name << "\n";
    }
    SweepTest() { Props().loadText("dc.fast.sweep.pattern: 5\n"); }
    ~SweepTest() override { networkState().flush(); }

    static std::string addressOf(char name) { return "127.0.1." + std::to_string(name - 'a' + 1); }

    static ServerList servers(std::string_view names) {
        ServerList list;
        for (const char name : names) list.push_back({std::string(1, name)});
        return list;
    }

    // The names of those that will do.
    static std::string sweep(std::string_view candidates, GetDCFlags flags = GETDC_FLAGS_NONE,
                             ServiceType service = ServiceType::ldap) {
        std::string names;
        for (const LiveServer& live :
             SniffList(servers(candidates), "corp.test", service, flags, Deadline::never()))
            names += live.server.name;
        return names;
    }
};

TEST_F(SweepTest, FindsOneAmongNineDeadInOneTimeOut) {
    Props().loadText("dc.fast.sweep.pattern: 1\n");
    std::vector<Descriptor> silent;
    for (char name = 'a'; name < 'j'; ++name)
        silent.push_back(listenAt(addressOf(name), 389, SOCK_DGRAM));
    const TestController alive(addressOf('j'));
    const auto start = monotonicNow();
    EXPECT_EQ(sweep("abcdefghij"), "j");
    EXPECT_LT(monotonicNow() - start, seconds(5));
    // From now on it is known who is dead.
    const auto again = monotonicNow();
    EXPECT_EQ(sweep("abcdefghij"), "j");
    EXPECT_LT(monotonicNow() - again, seconds(1));
    EXPECT_EQ(alive.pings(), 1);
}

TEST_F(SweepTest, KeepsTheOrderAndPutsFailuresLast) {
    const TestController a(addressOf('a')), b(addressOf('b')), c(addressOf('c'));
    EXPECT_EQ(sweep("abc"), "a");
    EXPECT_EQ(sweep("abc", GETDC_FLAGS_GET_ALL), "abc");
    reportFailure("A");
    // It is dead until it is asked again, and comes last then.
    EXPECT_EQ(sweep("abc", GETDC_FLAGS_GET_ALL), "bc");
    EXPECT_EQ(sweep("abc", GETDC_FLAGS_GET_ALL | GETDC_FLAGS_DONT_READ_CACHE), "bca");
    Props().loadText("dc.penalty.time: 0\n");
    EXPECT_EQ(sweep("abc", GETDC_FLAGS_GET_ALL), "abc");
    Props().loadText("dc.penalty.time: 3600\nquorad.server.try.max: 2\n");
    EXPECT_EQ(sweep("abc", GETDC_FLAGS_GET_ALL), "ba");
    Props().deleteProperty("quorad.server.try.max");
}

TEST_F(SweepTest, LeavesOutWhoIsOfNoUse) {
    const TestController reader(addressOf('d'), {.flags = DS_LDAP | DS_KDC});
    const TestController catalog(addressOf('e'), {.flags = DS_LDAP | DS_KDC | DS_GC});
    const TestController noTickets(addressOf('f'), {}, ServiceType::kdc);
    const TestController writer(addressOf('g'));
    const TestController other(addressOf('c'),
                               {.flags = DS_LDAP | DS_KDC | DS_GC, .domain = "eu.corp.test"});
    const TestController foreign(
        addressOf('b'),
        {.flags = DS_LDAP | DS_KDC | DS_GC, .domain = "other.test", .forest = "other.test"});
    saveSetting("forest", "Corp.test", SettingAccess::open);
    EXPECT_EQ(sweep("bcfdeg", GETDC_FLAGS_GET_ALL), "deg");
    EXPECT_EQ(sweep("fdeg", GETDC_FLAGS_WRITABLE), "g");
    EXPECT_EQ(sweep("bcfdeg", GETDC_FLAGS_GET_ALL, ServiceType::gc), "ce");
    EXPECT_EQ(sweep("fdeg", GETDC_FLAGS_GET_ALL, ServiceType::ntp), "");
    EXPECT_EQ(blockedServicesText(*getDCInfo("f", Sniff::never)), " KDC");
}

TEST_F(SweepTest, FindsAControllerThatServesUnderOtherNames) {
    const TestController controller(addressOf('a'));
    const auto find = [](const char* name) {
        return SniffList(servers("a"), name, ServiceType::kdc, GETDC_FLAGS_NONE, Deadline::never())
            .size();
    };
    EXPECT_EQ(find("eu.corp.test"), 0u);
    for (auto* slot : {&isMitRealmSlot(), &isUnknownDomainSlot()}) {
        slot->fill([](const std::string&) { return true; });
        for (const char* name : {"one.test", "two.test"}) EXPECT_EQ(find(name), 1u) << name;
        slot->fill({});
        networkState().flush();
    }
}

TEST_F(SweepTest, BelievesOnlyTheControllerItself) {
    const Descriptor controller = listenAt(addressOf('h'), 389, SOCK_DGRAM);
    const Descriptor other = listenAt("127.0.2.1", 389, SOCK_DGRAM);
    std::atomic<int> sender{other};
    std::jthread answering([&] {
        char request[1000];
        sockaddr_in client{};
        socklen_t size = sizeof client;
        auto* address = reinterpret_cast<sockaddr*>(&client);
        while (recvfrom(controller, request, sizeof request, 0, address, &size) > 0)
            for (char id = 0; id < 10; ++id) {
                const std::string answer = PingAnswer().message(id);
                sendto(sender, answer.data(), answer.size(), 0, address, size);
            }
    });
    // Whoever sits on the same network can know the number of the request.
    EXPECT_FALSE(pingDC("h", "", milliseconds(300), Deadline::never()).up);
    sender = controller;
    EXPECT_TRUE(pingDC("h", "", seconds(5), Deadline::never()).up);
    shutdown(controller, SHUT_RDWR);
}

TEST_F(SweepTest, TellsDeadServersFromUnknownNames) {
    // Nobody answers questions about names.
    std::ofstream("/etc/resolv.conf") << "nameserver 127.0.0.53\n";
    const TestController a(addressOf('a'));
    EXPECT_EQ(sweep("ja"), "a");
    EXPECT_THROW(sweep("z"), DNSUnavailableException);
    EXPECT_EQ(sweep("za"), "a");
}

TEST_F(SweepTest, EndsAtTheDeadline) {
    Props().loadText("dc.fast.sweep.pattern: 20\n");
    const Descriptor silent = listenAt(addressOf('b'), 389, SOCK_DGRAM);
    const auto start = monotonicNow();
    EXPECT_THAT(SniffList(servers("b"), "corp.test", ServiceType::ldap, GETDC_FLAGS_NONE,
                          Deadline::after(milliseconds(100))),
                IsEmpty());
    EXPECT_LT(monotonicNow() - start, seconds(5));
    // It had no time to answer, which says nothing about it.
    EXPECT_EQ(getDCInfo("b", Sniff::never), nullptr);
}

}  // namespace
}  // namespace zorv
