// Against servers that answer in parts, wrongly or not at all.

#include <gmock/gmock.h>
#include <ldap.h>
#include <sys/time.h>

#include <csignal>

#include "base/dns/test_name_server.h"
#include "base/dns/test_server.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/ldap/errors.h"
#include "base/ldap/ldap_binding.h"
#include "base/ldap/ldap_connection.h"
#include "base/ldap/paged_search.h"
#include "base/ldap/test_directory.h"
#include "safe/clock.h"

namespace zorv {

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr char DN[] = "CN=a,DC=example,DC=test";
constexpr std::chrono::milliseconds LIMIT(150);

using Reply = ScriptedDirectory::Reply;

std::shared_ptr<LDAPBinding> connect(LDAPBinding::Timeout limit = std::chrono::seconds(20)) {
    auto binding = std::make_shared<LDAPBinding>();
    binding->openConnection("127.0.0.1");
    binding->setTimeout(limit);
    binding->setSearchTimeout(limit);
    return binding;
}

bool asksFor(std::string_view request, std::string_view what) {
    return request.find(what) != request.npos;
}

}  // namespace

// It stands first, since the library sets itself up once in a process.
TEST(LdapTrouble, TheFirstConnectionAsksDnsNothing) {
    std::ofstream("/etc/hosts") << "127.0.0.1 localhost\n";
    std::ofstream("/etc/resolv.conf") << "nameserver 127.0.0.53\n";
    const ScriptedServer dns("127.0.0.53", [](std::string_view question, DnsTransport) {
        return std::vector{TestReply(question, NSLooker::NO_SUCH_NAME).bytes()};
    });
    const ScriptedDirectory server([](std::string_view, char) { return Reply(); });
    connect();
    EXPECT_EQ(dns.questions(), 0u);
}

TEST(LdapTrouble, EveryOperationEndsInTime) {
    const std::string half = ber::entry(1, DN, {{"cn", {"a"}}}).substr(0, 20);
    const struct {
        const char* name;
        Reply reply;
        int code;
        const char* reason;
    } cases[] = {
        {"silent", {}, LDAP_TIMEOUT, "Timed out"},
        {"half a message", {{half}}, LDAP_TIMEOUT, "Timed out"},
        {"half a message, then gone", {{half}, true}, LDAP_SERVER_DOWN, "the server closed"},
        {"one entry, then gone",
         {{ber::entry(1, DN, {})}, true},
         LDAP_SERVER_DOWN,
         "the server closed"},
        {"no message", {{"\x30\x02\xff\xff"}}, LDAP_DECODING_ERROR, "Decoding"},
    };
    const std::function<void(LDAPBinding&)> operations[] = {
        [](LDAPBinding& binding) { binding.fetch({.dn = DN}); },
        [](LDAPBinding& binding) { binding.search({.base = DN}); },
        [](LDAPBinding& binding) { binding.search({.base = DN, .paged = true}); },
        [](LDAPBinding& binding) { binding.children(ADObject(DN), {}); },
        [](LDAPBinding& binding) {
            binding.getAttributeValues(ADObject(DN), "member", ExtendedDN::strip);
        },
        [](LDAPBinding& binding) { binding.remove(ADObject(DN), TreeDelete::no); },
    };
    for (const auto& c : cases) {
        ScriptedDirectory server([&](std::string_view, char) { return c.reply; });
        for (const auto& operation : operations) {
            const auto binding = connect(LIMIT);
            const auto start = monotonicNow();
            try {
                operation(*binding);
                ADD_FAILURE() << c.name;
            } catch (const LDAPException& e) {
                EXPECT_EQ(e.rc(), c.code) << c.name << ": " << e.what();
                EXPECT_THAT(e.what(), HasSubstr(c.reason)) << c.name;
                EXPECT_EQ(isConnectionFailure(e), c.code != LDAP_DECODING_ERROR) << c.name;
            }
            EXPECT_LT(monotonicNow() - start, LIMIT + std::chrono::seconds(2)) << c.name;
            EXPECT_EQ(binding->isConnected(), c.code != LDAP_SERVER_DOWN) << c.name;
        }
    }
}

TEST(LdapTrouble, NothingRunsWithoutAConnection) {
    ScriptedDirectory server([](std::string_view, char) { return Reply{{}, true}; });
    const auto lost = connect();
    EXPECT_THROW(lost->fetch({}), LDAPException);
    for (const auto& binding : {std::make_shared<LDAPBinding>(), lost}) {
        const ADObject object(DN);
        object["cn"] = "a";
        const std::function<void()> operations[] = {
            [&] { binding->fetch({}); },
            [&] { binding->search({}); },
            [&] { binding->children(object, {}); },
            [&] { binding->pagedSearch(10, {}); },
            [&] { binding->getAttributeValues(object, "cn", ExtendedDN::strip); },
            [&] { binding->add(object); },
            [&] { binding->update(object, Modification::replace); },
            [&] { binding->rename(object, "b"); },
            [&] { binding->move(object, "DC=x"); },
            [&] { binding->remove(object, TreeDelete::yes); },
        };
        for (const auto& operation : operations) try {
                operation();
                ADD_FAILURE();
            } catch (const LDAPException& e) {
                EXPECT_EQ(e.rc(), LDAP_SERVER_DOWN);
                EXPECT_THAT(e.what(), HasSubstr("not connected"));
            }
        EXPECT_EQ(binding->getPort(), -1);
    }
    EXPECT_EQ(server.connections(), 1);
}

// Its buffers are full when it doesn't read, and what was sent of the message is no message.
TEST(LdapTrouble, SendingEndsInTime) {
    // The kernel completes the connection, and nobody ever reads from it.
    const Descriptor server = listenAt("127.0.0.1", LDAP_PORT, SOCK_STREAM);
    const auto binding = connect(LIMIT);
    const ADObject object(DN);
    object["photo"] = std::string(20'000'000, 'x');
    try {
        binding->add(object);
        ADD_FAILURE();
    } catch (const LDAPException& e) {
        EXPECT_EQ(e.rc(), LDAP_TIMEOUT) << e.what();
    }
    EXPECT_FALSE(binding->isConnected());
}

TEST(LdapTrouble, DeadAddressesLeaveTimeForTheOthers) {
    const ScriptedServer names("127.0.0.2", [](std::string_view question, DnsTransport) {
        TestReply reply(question);
        for (const char* address : {"127.0.0.9", "127.0.0.1"})
            reply.addAddress("twin.test", address);
        return std::vector{reply.bytes()};
    });
    Props().loadText("dns.servers: 127.0.0.2\n");
    const PacketFilter dead("ip daddr 127.0.0.9 drop");
    ScriptedDirectory server([](std::string_view, char) { return Reply{}; });
    Props().setProperty("quorad.ldap.socket.timeout", "1");
    LDAPBinding binding;
    binding.openConnection("twin.test");
    EXPECT_TRUE(binding.isConnected());
    try {
        binding.openConnection("127.0.0.9");
        ADD_FAILURE();
    } catch (const LDAPException& e) {
        EXPECT_EQ(e.rc(), LDAP_TIMEOUT) << e.what();
    }
    EXPECT_FALSE(binding.isConnected());
    Props().deleteProperty("quorad.ldap.socket.timeout");
    Props().deleteProperty("dns.servers");
    EXPECT_THROW(binding.openConnection("127.0.0.1:x"), LDAPException);
    EXPECT_THROW(binding.openConnection("127.0.0.8"), LDAPException);
}

TEST(LdapTrouble, SignalsDontEndAWait) {
    signal(SIGALRM, [](int) {});
    ScriptedDirectory server([](std::string_view, char id) {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        return Reply{{ber::entry(id, DN, {}), ber::searchDone(id)}};
    });
    const auto binding = connect();
    const itimerval often{{0, 5000}, {0, 5000}};
    const itimerval never{};
    setitimer(ITIMER_REAL, &often, nullptr);
    EXPECT_FALSE(binding->fetch({}).isNull());
    setitimer(ITIMER_REAL, &never, nullptr);
}

TEST(LdapTrouble, ReadsValuesInParts) {
    constexpr size_t MEMBERS = 4000;
    constexpr size_t PART = 1500;
    ScriptedDirectory server([&](std::string_view request, char id) {
        size_t begin = 0;
        for (const size_t low : {PART, 2 * PART})
            if (asksFor(request, "member;range=" + std::to_string(low) + "-*")) begin = low;
        const size_t end = std::min(begin + PART, MEMBERS);
        std::vector<std::string> values;
        for (size_t i = begin; i < end; ++i)
            values.push_back("<GUID=00112233445566778899aabbccddeeff>;CN=" + std::to_string(i));
        const std::string last = end == MEMBERS ? "*" : std::to_string(end - 1);
        return Reply{{ber::entry(id, DN,
                                 {{"member", {}},
                                  {"member;range=" + std::to_string(begin) + "-" + last, values}}),
                      ber::searchDone(id)}};
    });
    const auto binding = connect();
    const ADObject group = binding->fetch({.dn = DN});
    EXPECT_TRUE(group["member"].truncated());
    EXPECT_EQ(group["member"].size(), PART);
    EXPECT_FALSE(group["member"].isDirty());

    group["member"].clear();
    binding->getAttributeValues(group, "member", ExtendedDN::strip);
    ASSERT_EQ(group["member"].size(), MEMBERS);
    EXPECT_FALSE(group["member"].truncated());
    for (size_t i = 0; i < MEMBERS; ++i)
        ASSERT_EQ(group["member"].getValues()[i], "CN=" + std::to_string(i));
}

TEST(LdapTrouble, RefusesPartsThatDontFit) {
    std::string second;
    ScriptedDirectory server([&](std::string_view request, char id) {
        const std::string part = asksFor(request, "range=2-*") ? second : "member;range=0-1";
        return Reply{{ber::entry(id, DN, {{part, {"a", "b"}}}), ber::searchDone(id)}};
    });
    const auto binding = connect();
    const ADObject group(DN);
    for (const char* part :
         {"member;range=0-1", "member;range=4-5", "member;range=2-1", "member;range=x", "other"}) {
        second = part;
        EXPECT_THROW(binding->getAttributeValues(group, "member", ExtendedDN::strip),
                     BadDataException)
            << part;
        EXPECT_TRUE(group["member"].empty()) << part;
    }
    second = "member;range=2-*";
    binding->getAttributeValues(group, "member", ExtendedDN::strip);
    EXPECT_EQ(group["member"].size(), 4);
}

TEST(LdapTrouble, TellsWhereToWrite) {
    const std::string url = "ldap://other.example.test/" + std::string(600, 'x');
    std::string urls = ber::item(0xA3, ber::text(url) + ber::text("ldap://third"));
    ScriptedDirectory server([&](std::string_view, char id) {
        return Reply{{ber::result(id, LDAP_RES_DELETE, LDAP_REFERRAL, urls)}};
    });
    const auto binding = connect();
    try {
        binding->remove(ADObject(DN), TreeDelete::no);
        ADD_FAILURE();
    } catch (const LDAPReferralException& e) {
        EXPECT_EQ(e.what(), url);
        EXPECT_TRUE(isLDAPReferralError(e));
    }
    urls.clear();
    try {
        binding->remove(ADObject(DN), TreeDelete::no);
        ADD_FAILURE();
    } catch (const LDAPException& e) {
        EXPECT_THAT(e.what(), HasSubstr("No ldap referrals supplied for ldap_delete_ext"));
        EXPECT_TRUE(isLDAPReferralError(e));
    }
}

TEST(LdapTrouble, StripsGuidsAndSidsFromNames) {
    const std::string extended = "<GUID=00112233445566778899aabbccddeeff>;<SID=0105>;CN=b";
    const std::string markup = "<b>;x";
    ScriptedDirectory server([&](std::string_view, char id) {
        const std::string referral =
            ber::message(id, ber::item(LDAP_RES_SEARCH_REFERENCE, ber::text("ldap://other")));
        return Reply{{ber::entry(id, DN, {{"manager", {extended}}, {"info", {markup}}}), referral,
                      ber::searchDone(id)}};
    });
    const auto binding = connect();
    const ADObjectList plain = binding->search({});
    ASSERT_EQ(plain.size(), 1);
    EXPECT_EQ(plain[0].getString("manager"), "CN=b");
    EXPECT_EQ(plain[0].getString("info"), markup);
    EXPECT_EQ(binding->fetch({.extendedDNs = ExtendedDN::keep}).getString("manager"), extended);
}

// What a binding to a domain adds.
TEST(LdapTrouble, SearchesWithTheConnectionsControlsAndBase) {
    struct DomainBinding : LDAPBinding {
        explicit DomainBinding(const std::string& server) {
            openConnection(server);
            m_defaultNamingContext = "DC=example";
            char type[] = "1.2.840.113556.1.4.801";
            LDAPControl descriptors{type, {0, nullptr}, 0};
            LDAPControl* controls[] = {&descriptors, nullptr};
            ldap_set_option(connection("").handle(), LDAP_OPT_SERVER_CONTROLS, controls);
        }
    };
    for (const uint16_t port : {389, 3268}) {
        std::string seen;
        ScriptedDirectory server(
            [&](std::string_view request, char id) {
                seen = request;
                return Reply{{ber::searchDone(id)}};
            },
            "127.0.0.1", port);
        DomainBinding binding("127.0.0.1:" + std::to_string(port));
        for (const bool paged : {false, true}) {
            binding.search({.paged = paged});
            EXPECT_EQ(asksFor(seen, "DC=example"), port == 389);
            EXPECT_TRUE(asksFor(seen, "1.2.840.113556.1.4.801"));
            EXPECT_EQ(asksFor(seen, LDAP_CONTROL_PAGEDRESULTS), paged);
        }
    }
}

// Whoever answers in a controller's place could hold a look-up for ever.
TEST(LdapTrouble, AnAnswerAboutOneObjectComesToAnEnd) {
    const struct {
        char type;
        int code;
    } cases[] = {{LDAP_RES_SEARCH_ENTRY, LDAP_DECODING_ERROR},
                 {LDAP_RES_SEARCH_REFERENCE, LDAP_TIMEOUT}};
    for (const auto& c : cases) {
        ScriptedDirectory server([&](std::string_view, char id) {
            const std::string message = c.type == LDAP_RES_SEARCH_ENTRY
                                            ? ber::entry(id, DN, {})
                                            : ber::message(id, ber::item(c.type, ber::text("x")));
            return Reply{.pieces = {1000, message}, .isEndless = true};
        });
        try {
            connect(LIMIT)->fetch({});
            ADD_FAILURE();
        } catch (const LDAPException& e) {
            EXPECT_EQ(e.rc(), c.code) << e.what();
        }
    }
}

// The pages before were right, but they are not the answer.
TEST(LdapTrouble, AnAnswerCutShortIsAnError) {
    const std::string more = ber::item(
        0xA0, ber::item(LBER_SEQUENCE,
                        ber::text(LDAP_CONTROL_PAGEDRESULTS) +
                            ber::text(ber::item(LBER_SEQUENCE, ber::item(LBER_INTEGER, {0}) +
                                                                   ber::text({"\0c", 2})))));
    for (const bool hangUp : {true, false}) {
        int pages = 0;
        ScriptedDirectory server([&](std::string_view, char id) {
            if (++pages > 2) return Reply{{ber::searchDone(id, LDAP_SIZELIMIT_EXCEEDED)}, hangUp};
            std::string done = ber::searchDone(id);
            done = ber::item(LBER_SEQUENCE, done.substr(2) + more);
            return Reply{{ber::entry(id, DN, {}), done}};
        });
        const auto binding = connect();
        EXPECT_THROW(binding->search({.paged = true}), LDAPException);
        EXPECT_EQ(pages, 3);
    }
}

}  // namespace zorv
