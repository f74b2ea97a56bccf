#include "base/dns/message.h"

#include <gmock/gmock.h>

#include "base/dns/test_server.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using namespace std::string_literals;

std::string question(std::string_view name, DnsType type) {
    return std::string(encodeDnsQuestion(name, type, true).data());
}

DnsMessage parse(const TestReply& reply) { return DnsMessage(NetBuf(reply.bytes())); }

TEST(DnsQuestion, IsWrittenAsServersReadIt) {
    const std::string bytes = question("example.com", DnsType::A);
    EXPECT_EQ(bytes.substr(2),
              "\x01\x00\x00\x01\x00\x00\x00\x00\x00\x00\x07"s
              "example\x03"
              "com\x00\x00\x01\x00\x01"s);
    EXPECT_EQ(encodeDnsQuestion("a.b", DnsType::SRV, false).getUint16At(2), 0);
}

TEST(DnsQuestion, HasAnIdThatCannotBeGuessed) {
    std::set<std::string> ids;
    for (int i = 0; i < 100; ++i) ids.insert(question("a", DnsType::A).substr(0, 2));
    EXPECT_GT(ids.size(), 90U);
}

TEST(DnsName, IsReadWithItsPointers) {
    // At 0: "c.d", at 5: "a.b" and a pointer to it, at 11: a pointer to that.
    const std::string message = "\1c\1d\0\1a\1b\xC0\0\xC0\5after"s;
    const struct {
        size_t at, end;
        const char* name;
    } cases[] = {{0, 5, "c.d"}, {5, 11, "a.b.c.d"}, {11, 13, "a.b.c.d"}, {4, 5, ""}};
    for (const auto& c : cases) {
        size_t offset = c.at;
        EXPECT_EQ(GetDnsName(message, offset), c.name);
        EXPECT_EQ(offset, c.end);
    }
}

TEST(DnsName, ShowsOddCharactersAsDigDoes) {
    size_t offset = 0;
    EXPECT_EQ(GetDnsName("\3a.b\5c\\ \n\0\2\xC3\xBC\0"s, offset),
              "a\\.b.c\\\\\\032\\010\\000.\xC3\xBC");
}

TEST(DnsName, IsRefusedWhenItIsNone) {
    const std::string label63 = "\x3f" + std::string(63, 'x');
    const struct {
        const char* what;
        std::string message;
    } cases[] = {
        {"empty message", ""},
        {"no end", "\1a"},
        {"label longer than the message", "\5ab"},
        {"half a pointer", "\xC0"},
        {"pointer behind the end", "\xC0\x02"},
        {"pointer to itself", "\xC0\0"s},
        {"two pointers in a circle", "\xC0\2\xC0\0"s},
        {"circle with a label", "\1a\xC0\0"s},
        {"reserved kind of label", "\x40" + std::string(64, 'x') + '\0'},
        {"254 characters", label63 + label63 + label63 + "\x3e" + std::string(62, 'x') + '\0'},
    };
    for (const auto& c : cases) {
        size_t offset = 0;
        EXPECT_THROW(GetDnsName(c.message, offset), Base_Exception) << c.what;
    }
    size_t offset = 0;
    const std::string longest = label63 + label63 + label63 + "\x3d" + std::string(61, 'x') + '\0';
    EXPECT_EQ(GetDnsName(longest, offset).size(), 253U);
}

TEST(DnsMessage, GivesTheHostAtTheEndOfItsAliases) {
    const std::string asked = question("www.a", DnsType::A);
    const DnsMessage reply = parse(TestReply(asked)
                                       .addAlias("www.a", "web.a")
                                       .addAlias("web.a", "host.a")
                                       .addAddress("host.a", "10.0.0.1")
                                       .addAddress("host.a", "10.0.0.2"));
    EXPECT_TRUE(reply.answers(NetBuf(asked, NetBuf::ByteOrder::big)));
    const Hostent host = reply.hostent();
    EXPECT_EQ(host.name, "host.a");
    EXPECT_THAT(host.aliases, ElementsAre("www.a", "web.a"));
    EXPECT_THAT(host.addresses, ElementsAre("10.0.0.1", "10.0.0.2"));
}

TEST(DnsMessage, GivesOnlyServicesAsServices) {
    const std::string name = "_ldap._tcp.a";
    const SrvRecords services = parse(TestReply(question(name, DnsType::SRV))
                                          .addAlias(name, "_ldap._tcp.b")
                                          .addService("_ldap._tcp.b", "dc1.b", 389)
                                          .addService("_ldap._tcp.b", "dc2.b", 390)
                                          .addAddress("ns.b", "10.0.0.9", TestSection::authority)
                                          .addAddress("dc2.b", "10.0.0.2", TestSection::additional))
                                    .srvRecords();
    ASSERT_EQ(services.size(), 2U);
    EXPECT_EQ(services[0].target, "dc1.b");
    EXPECT_EQ(services[0].port, 389);
    EXPECT_EQ(services[0].weight, 100);
    EXPECT_THAT(services[0].addresses, IsEmpty());
    EXPECT_THAT(services[1].addresses, ElementsAre("10.0.0.2"));
}

TEST(DnsMessage, KnowsWhichQuestionItAnswers) {
    const std::string asked = question("Host.a", DnsType::A);
    std::string otherId = asked;
    otherId[0] ^= 1;
    const struct {
        const char* what;
        std::string question;
        bool answers;
    } cases[] = {
        {"the same", asked, true},
        {"other letters of the same kind",
         asked.substr(0, 2) + question("hOST.A", DnsType::A).substr(2), true},
        {"another id", otherId, false},
        {"another name", asked.substr(0, 2) + question("Hosu.a", DnsType::A).substr(2), false},
        {"another type", asked.substr(0, 2) + question("Host.a", DnsType::PTR).substr(2), false},
        {"none", asked.substr(0, 4) + std::string(8, '\0'), false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(parse(TestReply(c.question)).answers(NetBuf(asked, NetBuf::ByteOrder::big)),
                  c.answers)
            << c.what;
}

TEST(DnsMessage, IsRefusedWhenDamaged) {
    const std::string asked = question("host.a", DnsType::A);
    EXPECT_THROW(DnsMessage{NetBuf(asked)}, DADirException);
    EXPECT_THROW(parse(TestReply(asked).add("host.a", DnsType::A, "\x0a\0\0"s)), BadDataException);
    EXPECT_THROW(parse(TestReply(asked).add("host.a", DnsType::A, "\x0a\0\0\1\1"s)),
                 Base_Exception);
    EXPECT_THROW(parse(TestReply(asked).add("host.a", DnsType::SRV, "\0\0"s)), Base_Exception);

    const std::string whole = TestReply(asked).addAddress("host.a", "10.0.0.1").bytes();
    for (size_t size = 0; size < whole.size(); ++size)
        EXPECT_THROW(DnsMessage{NetBuf(whole.substr(0, size))}, Base_Exception) << size;
}

TEST(DnsMessage, HasOtherIdsInAForkedChild) {
    const auto nextIds = [] {
        std::string ids;
        for (int i = 0; i < 8; ++i) ids += question("host.a", DnsType::A).substr(0, 2);
        return ids;
    };
    nextIds();
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    const std::string own = nextIds();
    if (child == 0) _exit(write(ends[1], own.data(), own.size()) < 0);
    std::string childs(own.size(), '\0');
    ASSERT_EQ(read(ends[0], childs.data(), childs.size()), std::ssize(childs));
    waitpid(child, nullptr, 0);
    EXPECT_NE(own, childs);
}

}  // namespace
}  // namespace zorv
