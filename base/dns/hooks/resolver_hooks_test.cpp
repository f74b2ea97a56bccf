/*
 * Checks that the C look-up functions, called directly or by libldap and libkrb5, find hosts known
 * only to the test's own name server. The C library's configuration points to another address, so
 * a name that is found can't have come through its resolver. Small helpers turn the C results into
 * plain values that the tables of cases can compare. The suite overwrites files in /etc and starts
 * LDAP and Kerberos daemons, so it has to run with the needed rights in an environment that can be
 * thrown away.
 */
#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <krb5.h>
#include <ldap.h>
#include <netdb.h>

#include <memory>

#include "base/dns/servers.h"
#include "base/dns/test_daemon.h"
#include "base/dns/test_name_server.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;
using testing::UnorderedElementsAreArray;
using Texts = std::vector<std::string>;

// Looked up before `main`, when nothing of ours has been called yet.
const bool earlyLookupWorked = [] {
    addrinfo* list = nullptr;
    const bool found = getaddrinfo("localhost", nullptr, nullptr, &list) == 0;
    freeaddrinfo(list);
    return found;
}();

// Looks up while the program exits, after `main` and after what was made later.
struct LateLookup {
    ~LateLookup() {
        // The tests have already reported by now, so only the exit status can show the failure.
        // `exit` must not be called again from a destructor that it is running itself, hence
        // `_exit`.
        if (!gethostbyname("localhost")) _exit(3);
    }
} const lateLookup;

class ResolverHooks : public testing::Test {
protected:
    static void SetUpTestSuite() {
        server = new NameServer("127.0.0.2");
        // The C library's own resolver is told of no server at all.
        std::ofstream("/etc/resolv.conf") << "nameserver 127.0.0.99\n";
        // The last entry has a capital letter and two aliases, which lets the tests see that names
        // are matched in any case but returned as written.
        std::ofstream("/etc/hosts") << "127.0.0.1 localhost\n::1 localhost six\n"
                                       "10.9.9.9 Local.test local nick\n";
        Props().loadText("dns.servers: 127.0.0.2\n");
        Props().loadText("dns.route.check.port: 53\n");
    }
    static void TearDownTestSuite() { delete server; }

    static inline NameServer* server;
};

struct Found {
    int error;
    Texts addresses;
    std::string name;
    int port = 0;
    int socketType = 0;
};

Found lookup(const char* node, const char* service, addrinfo hints = {}) {
    addrinfo* list = nullptr;
    // After an error the list stays null, the loop is skipped, and port and type keep their zeros.
    Found found{getaddrinfo(node, service, &hints, &list), {}, {}};
    for (const addrinfo* entry = list; entry; entry = entry->ai_next) {
        const auto* address = reinterpret_cast<const sockaddr_in*>(entry->ai_addr);
        found.addresses.emplace_back(inet_ntoa(address->sin_addr));
        found.port = ntohs(address->sin_port);
        found.socketType = entry->ai_socktype;
        // Appending makes a name that sits on more than one entry show up as a wrong text.
        if (entry->ai_canonname) found.name += entry->ai_canonname;
    }
    freeaddrinfo(list);
    return found;
}

addrinfo hintsOf(int flags, int socketType = 0, int family = AF_UNSPEC) {
    addrinfo hints{};
    hints.ai_flags = flags;
    hints.ai_socktype = socketType;
    hints.ai_family = family;
    return hints;
}

TEST_F(ResolverHooks, WorkBeforeMain) { EXPECT_TRUE(earlyLookupWorked); }

TEST_F(ResolverHooks, FindHosts) {
    // The IPv6 rows fail in two ways. "::1" and a host with only IPv6 addresses have nothing to
    // offer and give EAI_NONAME, whereas asking for AF_INET6 gives EAI_NODATA before any look-up.
    // A known host name with AI_NUMERICHOST fails because it is not an address.
    const struct {
        const char* node;
        addrinfo hints;
        int error;
        Texts addresses;
        const char* name;
    } cases[] = {
        {"one.example.test", {}, 0, {"10.0.0.1"}, ""},
        {"alias.example.test",
         hintsOf(AI_CANONNAME),
         0,
         {"10.0.0.3", "10.0.0.2", "10.0.0.1"},
         "three.example.test"},
        {"LOCAL", hintsOf(AI_CANONNAME), 0, {"10.9.9.9"}, "Local.test"},
        {"10.1.2.3", {}, 0, {"10.1.2.3"}, ""},
        {"10.1.2.3", hintsOf(AI_NUMERICHOST), 0, {"10.1.2.3"}, ""},
        {"one.example.test", hintsOf(AI_NUMERICHOST), EAI_NONAME, {}, ""},
        {nullptr, {}, 0, {"127.0.0.1"}, ""},
        {nullptr, hintsOf(AI_PASSIVE), 0, {"0.0.0.0"}, ""},
        {"v6only.example.test", {}, EAI_NONAME, {}, ""},
        {"nothing.example.test", {}, EAI_NONAME, {}, ""},
        {"::1", {}, EAI_NONAME, {}, ""},
        {"one.example.test", hintsOf(0, 0, AF_INET6), EAI_NODATA, {}, ""},
    };
    for (const auto& c : cases) {
        const Found found = lookup(c.node, nullptr, c.hints);
        EXPECT_EQ(found.error, c.error) << c.node;
        // The order of the addresses is left open; only the set has to match.
        EXPECT_THAT(found.addresses, UnorderedElementsAreArray(c.addresses)) << c.node;
        EXPECT_EQ(found.name, c.name) << c.node;
    }
}

TEST_F(ResolverHooks, FindServices) {
    // A port number says nothing about the socket type, so "389" leaves it at 0, while a name
    // settles it. "tftp" is known for udp only and therefore fails when a stream is asked for.
    const struct {
        const char* service;
        int socketType, error, port, foundType;
    } cases[] = {
        {"389", 0, 0, 389, 0},
        {"65535", SOCK_DGRAM, 0, 65535, SOCK_DGRAM},
        {"0", 0, EAI_NONAME, 0, 0},
        {"65536", 0, EAI_NONAME, 0, 0},
        {"ldap", 0, 0, 389, SOCK_STREAM},
        {"tftp", 0, 0, 69, SOCK_DGRAM},
        {"tftp", SOCK_STREAM, EAI_SERVICE, 0, 0},
        {"no-such-service", 0, EAI_SERVICE, 0, 0},
    };
    for (const auto& c : cases) {
        // A null node stands for the loopback address, so these cases depend on no name server.
        const Found found = lookup(nullptr, c.service, hintsOf(0, c.socketType));
        EXPECT_EQ(found.error, c.error) << c.service;
        EXPECT_EQ(found.port, c.port) << c.service;
        EXPECT_EQ(found.socketType, c.foundType) << c.service;
    }
}

// Gives the name, then the aliases, then the addresses. Both lists must end with a null pointer,
// or the loops run past them.
Texts namesOf(const hostent* host) {
    Texts names{host->h_name};
    for (char** alias = host->h_aliases; *alias; ++alias) names.emplace_back(*alias);
    // `inet_ntoa` reuses one buffer, so each text is copied into the vector before the next call.
    for (char** address = host->h_addr_list; *address; ++address)
        names.push_back(inet_ntoa(*reinterpret_cast<in_addr*>(*address)));
    return names;
}

TEST_F(ResolverHooks, FillHostEntries) {
    // Asked by an alias, the result carries the canonical name, and the alias that was asked for
    // is among the aliases.
    EXPECT_THAT(namesOf(gethostbyname("alias.example.test")),
                UnorderedElementsAre("three.example.test", "alias.example.test",
                                     "other.example.test", "10.0.0.1", "10.0.0.2", "10.0.0.3"));
    const in_addr_t address = inet_addr("10.9.9.9");
    EXPECT_THAT(namesOf(gethostbyaddr(&address, sizeof address, AF_INET)),
                ElementsAre("Local.test", "local", "nick", "10.9.9.9"));
    EXPECT_FALSE(gethostbyaddr(&in6addr_loopback, sizeof in6addr_loopback, AF_INET6));
    // `gethostbyaddr_r` refuses the family without a look-up, and `finish` hands its status on to
    // `h_errno`.
    EXPECT_EQ(h_errno, HOST_NOT_FOUND);
    EXPECT_FALSE(gethostbyname("nothing.example.test"));
}

TEST_F(ResolverHooks, StayInsideTheCallersBuffer) {
    bool filled = false;
    for (size_t size = 0; size < 256; ++size) {
        // Each buffer is a heap block of exactly the tested size, so a memory checker can notice a
        // single byte written beyond it.
        const std::unique_ptr<char[]> buffer(new char[size]);
        hostent host;
        hostent* result;
        int status;
        const int error =
            gethostbyname_r("local.test", &host, buffer.get(), size, &result, &status);
        if (error != 0) {
            // Once a size was enough, no larger one may fail.
            EXPECT_FALSE(filled) << size;
            EXPECT_FALSE(result);
            EXPECT_EQ(errno, ERANGE);
            EXPECT_EQ(status, NETDB_INTERNAL);
        } else {
            filled = true;
            EXPECT_THAT(namesOf(result), ElementsAre("Local.test", "local", "nick", "10.9.9.9"));
        }
    }
    // Without this the test would also pass if each size were refused.
    EXPECT_TRUE(filled);
}

TEST_F(ResolverHooks, NameAddresses) {
    // In the last row the address has no name and one is required, so the host stays empty. The
    // service is still expected, because it is written before the host is looked up.
    const struct {
        const char* address;
        int flags, error;
        const char *host, *service;
    } cases[] = {
        {"10.0.0.1", NI_NUMERICSERV, 0, "one.example.test", "389"},
        {"10.0.0.1", NI_NOFQDN, 0, "one", "ldap"},
        {"10.0.0.1", NI_NUMERICHOST, 0, "10.0.0.1", "ldap"},
        {"10.0.0.77", 0, 0, "10.0.0.77", "ldap"},
        {"10.0.0.77", NI_NAMEREQD, EAI_NONAME, "", "ldap"},
    };
    for (const auto& c : cases) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(389);
        address.sin_addr.s_addr = inet_addr(c.address);
        const auto* generic = reinterpret_cast<const sockaddr*>(&address);
        // Fresh buffers for each row, so an empty text means that nothing was written.
        char host[32] = "", service[8] = "";
        EXPECT_EQ(getnameinfo(generic, sizeof address, host, sizeof host, service, sizeof service,
                              c.flags),
                  c.error);
        EXPECT_STREQ(host, c.host);
        EXPECT_STREQ(service, c.service);
        EXPECT_EQ(getnameinfo(generic, sizeof address, host, 3, nullptr, 0, NI_NUMERICHOST),
                  EAI_OVERFLOW);
    }
}

// Until the call succeeds, or ten seconds have passed.
template <class Call>
int untilZero(Call call) {
    // The daemons may not be listening yet when the first call is made. The time is checked after
    // a failed call, so the call runs at least once and its last error is returned.
    const Deadline deadline = Deadline::after(std::chrono::seconds(10));
    int error;
    while ((error = call()) != 0 && !deadline.hasPassed())
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return error;
}

TEST_F(ResolverHooks, LeadLdapToAHostThatOnlyWeKnow) {
    // Shows that the premise holds: `getent` is a separate program that uses the C library's own
    // resolver, and it doesn't find the host.
    EXPECT_THROW(outputOf("getent hosts directory.example.test"), SystemException);
    std::filesystem::create_directories("/tmp/ldap/data");
    std::ofstream("/tmp/ldap/slapd.conf")
        << "include /etc/ldap/schema/core.schema\nmodulepath /usr/lib/ldap\nmoduleload "
           "back_mdb\ndatabase mdb\n"
           "suffix \"dc=example,dc=test\"\ndirectory /tmp/ldap/data\n";
    const TestDaemon slapd(
        {"/usr/sbin/slapd", "-f", "/tmp/ldap/slapd.conf", "-h", "ldap://127.0.0.4", "-d", "0"});

    LDAP* session = nullptr;
    // This only takes in the address. The connection, and with it the host look-up, comes with the
    // first operation, which is the bind below.
    ASSERT_EQ(ldap_initialize(&session, "ldap://directory.example.test"), LDAP_SUCCESS);
    // A libldap session starts with version 2, which slapd refuses by default.
    const int version = LDAP_VERSION3;
    ldap_set_option(session, LDAP_OPT_PROTOCOL_VERSION, &version);
    // An empty name with an empty password is an anonymous bind, so the directory needs no
    // entries.
    berval none{0, nullptr};
    EXPECT_EQ(untilZero([&] {
                  return ldap_sasl_bind_s(session, "", LDAP_SASL_SIMPLE, &none, nullptr, nullptr,
                                          nullptr);
              }),
              LDAP_SUCCESS);
    ldap_unbind_ext_s(session, nullptr, nullptr);
}

TEST_F(ResolverHooks, LeadKerberosToAHostThatOnlyWeKnow) {
    std::filesystem::create_directories("/tmp/kerberos");
    // With `dns_lookup_kdc` off, the library takes the server's name from this file and has to
    // look up its address as a host. With `rdns` off, the canonical name of a host comes from the
    // forward look-up alone.
    std::ofstream("/tmp/kerberos/krb5.conf")
        << "[libdefaults]\ndefault_realm = EXAMPLE.TEST\ndns_lookup_kdc = false\nrdns = false\n"
           "[realms]\nEXAMPLE.TEST = {\nkdc = directory.example.test\n}\n";
    std::ofstream("/tmp/kerberos/kdc.conf")
        << "[kdcdefaults]\nkdc_listen = 127.0.0.4:88\nkdc_tcp_listen = 127.0.0.4:88\n"
           "[realms]\nEXAMPLE.TEST = {\ndatabase_name = /tmp/kerberos/principal\n"
           "key_stash_file = /tmp/kerberos/stash\n}\n";
    // Must be set before the tools, the daemon and the context below, which all read their
    // configuration through these variables.
    setenv("KRB5_CONFIG", "/tmp/kerberos/krb5.conf", 1);
    setenv("KRB5_KDC_PROFILE", "/tmp/kerberos/kdc.conf", 1);
    // The database and the user have to exist before the daemon starts. The `-s` option stores the
    // master key in the stash file, so the daemon doesn't have to ask for a password.
    outputOf("kdb5_util create -s -P master 2>&1");
    outputOf("kadmin.local addprinc -pw secret user 2>&1");
    // The `-n` option keeps the daemon in the foreground, as a child that the test can hold on to.
    const TestDaemon kdc({"/usr/sbin/krb5kdc", "-n"});

    krb5_context context;
    ASSERT_EQ(krb5_init_context(&context), 0);
    krb5_principal user;
    ASSERT_EQ(krb5_parse_name(context, "user", &user), 0);
    krb5_creds credentials{};
    // Success proves that the server was found by name, as the ticket can come from nowhere else.
    EXPECT_EQ(untilZero([&] {
                  return krb5_get_init_creds_password(context, &credentials, user, "secret",
                                                      nullptr, nullptr, 0, nullptr, nullptr);
              }),
              0);
    krb5_free_cred_contents(context, &credentials);

    krb5_principal service;
    // For this name type the library replaces the given host with its canonical name, which it
    // gets from `getaddrinfo`.
    ASSERT_EQ(
        krb5_sname_to_principal(context, "alias.example.test", "host", KRB5_NT_SRV_HST, &service),
        0);
    char* name;
    ASSERT_EQ(krb5_unparse_name(context, service, &name), 0);
    // The alias has become the canonical name. No realm is configured for this host, so nothing
    // follows the "@".
    EXPECT_STREQ(name, "host/three.example.test@");
    krb5_free_unparsed_name(context, name);
    krb5_free_principal(context, service);
    krb5_free_principal(context, user);
    // The context goes last, because the other release functions need it.
    krb5_free_context(context);
}

}  // namespace
}  // namespace zorv
