#include "preflint/cli_kelutils.h"

#include <gmock/gmock.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/test_kcm.h"
#include "base/locate/startup.h"

namespace preflint {
namespace {

using namespace zorv;

constexpr const char* ADMINISTRATOR = "Administrator@CORP.TEST";
const std::string PASSWORD = getenv("DOMAIN_PASSWORD");

// Stands in for the person at the terminal.
void type(const std::string& line) {
    std::ofstream("/tmp/typed") << line << "\n";
    ASSERT_NE(freopen("/tmp/typed", "r", stdin), nullptr);
}

class CredentialsInDomain : public testing::Test {
protected:
    static void SetUpTestSuite() { startLocating(); }
};

TEST_F(CredentialsInDomain, AreNeverEmptyAfterAFailure) {
    // The code of the error for such a list is 0.
    Props().loadText("quorad.krb5.tkt.encryption.types: rot13\n");
    type("typed");
    KerberosContext context;
    KerberosCreds creds(context);
    const KerberosPrincipal client = parsePrincipal(context, ADMINISTRATOR);
    EXPECT_THROW(cli_gic_with_password_prompt_callback(context, creds, client), ZORVException);
    Props().loadText("quorad.krb5.tkt.encryption.types: aes256-cts\n");
}

TEST_F(CredentialsInDomain, AreCompletedAsFarAsNeeded) {
    const auto choose = [](const char* user, const std::string& password, const char* domain) {
        const CredentialChoice choice =
            DetermineCredentials({user, Shredder(password)}, domain, Prompting::yes);
        return choice.user + "|" + std::string(choice.password.view()) + "|" + choice.cacheName;
    };
    type("typed");
    EXPECT_EQ(choose("ann", "given", "corp.test"), "ann|given|");
    EXPECT_EQ(choose("", "given", "corp.test"), "Administrator|given|");
    EXPECT_EQ(choose("ann@corp.test", "", "other.test"), "ann@CORP.TEST|typed|");
    type("typed");
    EXPECT_EQ(choose("ann@", "", "corp.test"), "ann@CORP.TEST|typed|");
    type("typed");
    EXPECT_EQ(choose("", "", "corp.test"), std::string(ADMINISTRATOR) + "|typed|");
    // Nothing more to read.
    EXPECT_THROW(choose("", "", "corp.test"), BadDataException);
    EXPECT_THROW(DetermineCredentials({}, "corp.test", Prompting::no), BadDataException);

    // From now on the caller has tickets, but not for every domain.
    CacheRequest request{
        .kind = CacheKind::user, .user = "administrator@corp.test", .password = Shredder(PASSWORD)};
    const std::string cache = getCredentialCache(request);
    setenv("KRB5CCNAME", cache.c_str(), 1);
    EXPECT_EQ(choose("", "", "corp.test"), "administrator@CORP.TEST||" + cache);
    type("typed");
    EXPECT_EQ(choose("", "", "other.test"), "Administrator@OTHER.TEST|typed|");
    clearUserCCache("administrator", cache);
    request.kind = CacheKind::own;
    EXPECT_EQ(getCredentialCache(request), "");
}

TEST_F(CredentialsInDomain, AreFoundWhereKinitHasStoredThem) {
    const TestKcm kcm;
    // The daemon of the operating system listens here.
    ASSERT_EQ(rename("/run/.velmora-kcm-socket", "/run/.heim_org.h5l.kcm-socket"), 0);
    setenv("KRB5CCNAME", "KCM:", 1);
    ASSERT_EQ(system(("echo " + PASSWORD + " | kinit administrator >/dev/null").c_str()), 0);
    // This includes a logon to the domain.
    EXPECT_EQ(DetermineCredentials({}, "corp.test", Prompting::no).user, "administrator@CORP.TEST");
    unsetenv("KRB5CCNAME");
}

TEST_F(CredentialsInDomain, OpenTheDirectory) {
    type(PASSWORD);
    const auto binding = getBindingPtr({.domain = "corp.test"}, {.kind = CacheKind::user,
                                                                 .user = ADMINISTRATOR,
                                                                 .prompting = Prompting::yes,
                                                                 .memoryKey = this});
    EXPECT_EQ(getBindingPrincipal(*binding), ADMINISTRATOR);
    EXPECT_THAT(binding->getCCacheName(), testing::StartsWith("MEMORY:0x"));
    const auto descriptorSize = [&] {
        const ADObject domain =
            binding->fetch({.dn = "DC=corp,DC=test", .attributes = {"nTSecurityDescriptor"}});
        return domain.getString("nTSecurityDescriptor").size();
    };
    selectSecurityDescriptorFlags(*binding, false);
    const size_t rightsOnly = descriptorSize();
    selectSecurityDescriptorFlags(*binding, true);
    EXPECT_GT(descriptorSize(), rightsOnly);

    EXPECT_THROW(getBindingPtr({.domain = "corp.test"}, {}), BaseException);
    EXPECT_THROW(
        getBindingPtr(
            {}, {.kind = CacheKind::user, .user = ADMINISTRATOR, .password = Shredder("wrong")}),
        KerberosException);
}

TEST_F(CredentialsInDomain, ServersAreRefusedForAReason) {
    const struct {
        const char* server;
        ServerDemands demands;
        const char* complaint;
    } cases[] = {
        {"", {.globalCatalog = true}, ""},
        {"dc1.corp.test", {true, true, true, "Corp.Test"}, ""},
        {"10.77.0.1", {}, ""},
        {"10.77.0.1",
         {.noAddress = true},
         "Server '10.77.0.1' appears to be an IP address\n"
         "Server must be a fully qualified DNS name\nFor example, dc1.example.com\n"},
        {"dc9.corp.test", {}, "Server 'dc9.corp.test' is not reachable\n"},
        {"dc1.corp.test",
         {.domain = "other.test"},
         "Server 'dc1.corp.test' does not host AD domain 'other.test\n"
         "Please select a server that does\n"},
    };
    for (const auto& c : cases) {
        testing::internal::CaptureStderr();
        const bool isGood = ValidateServer(getLogger("test"), c.server, c.demands);
        EXPECT_EQ(testing::internal::GetCapturedStderr(), c.complaint) << c.server;
        EXPECT_EQ(isGood, std::string(c.complaint).empty()) << c.server;
    }
}

}  // namespace
}  // namespace preflint
