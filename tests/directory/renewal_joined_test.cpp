#include "base/logon/renewal.h"

#include <sys/stat.h>

#include <filesystem>

#include "base/agent/ageing.h"
#include "base/dns/test_clock.h"
#include "base/foundation/files.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/kcm.h"
#include "base/kerberos/renewal_keytab.h"
#include "base/kerberos/test_kcm.h"
#include "base/kerberos/user_ccache.h"
#include "base/system/active_users.h"
#include "base/tickets/cred_store.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/sample_logon.h"

namespace zorv {
namespace {

constexpr uid_t ANN = 10001, BOB = 10002, CY = 10003;

// A process of the user, which makes the user logged on.
class Session final {
public:
    explicit Session(uid_t uid)
        : m_process({"/usr/bin/setpriv", VS("--reuid=%u", uid), "sleep", "600"}) {
        while (!IsActiveUsername(uid)) std::this_thread::yield();
    }

private:
    const TestDaemon m_process;
};

class Renewal : public SampleAgentTest {
protected:
    enum Fate { untouched, renewed, reissued, removed };

    static void SetUpTestSuite() { withAccounts("policy('lockoutThreshold', 9)"); }
    Renewal() {
        outputOf("rm -rf /tmp/krb5cc_*");
        for (const char* name : {"ann", "bob", "cy"})
            clearAllUserAuthInfo(name + std::string("@CORP.TEST"));
        configure("krb5.cache.infinite.renewal: true");
    }

    // Gives the user a cache with a TGT of ten minutes, just as `kinit` writes it.
    void giveCache(const std::string& cache, uid_t uid, const std::string& account) {
        writeFile("/tmp/kcm.conf", "[libdefaults]\nkcm_socket = /var/run/.velmora-kcm-socket\n");
        outputOf("echo " + SAMPLE_PASSWORD +
                 " | KRB5_CONFIG=/tmp/kcm.conf:/etc/krb5.conf kinit -l 10m -r 1h -c " + cache +
                 " " + account);
        const std::string name = cache.substr(cache.find(':') + 1);
        if (cache.starts_with("KCM:"))
            changeKcmCacheOwner(context, name, uid, 20001);
        else
            ASSERT_EQ(chown(name.c_str(), uid, 20001), 0);
        m_tickets[cache] = textOf(hasValidTgt(context, cache).value()->ticket);
    }

    // Writes a keytab with the account's AES key for a password.
    static void writeKeytab(const std::string& path, const std::string& account,
                            const std::string& password) {
        outputOf("rm -f " + path + "; printf 'addent -password -p " + account +
                 "@CORP.TEST -k 1 -e aes256-cts\n" + password + "\nwkt " + path +
                 "\n' | ktutil; klist -k " + path);
    }

    // A renewed TGT is as short as the old one, a new one is not.
    Fate fateOf(const std::string& cache) {
        const auto tgt = hasValidTgt(context, cache);
        if (!tgt) return removed;
        if (textOf((*tgt)->ticket) == m_tickets[cache]) return untouched;
        return (*tgt)->times.endtime - wallSeconds() > 3600 ? reissued : renewed;
    }

    int renew(const std::string& userName = {}) {
        KerberosContext own = cloneAgentContext();
        return renewKrb5Credentials(own, userName);
    }

    static Texts badPasswordCount(const std::string& name) {
        return withAccounts("print(values('" + name + "', 'badPwdCount')[0].decode())");
    }

    KerberosContext context;

private:
    std::map<std::string, std::string> m_tickets;
};

TEST_F(Renewal, ServesLoggedOnUsersAlthoughALookUpFails) {
    TestKcm kcm;
    writeFile("/etc/velmorix/renewed", "#!/bin/sh\necho $1 >>/tmp/renewed\n");
    chmod("/etc/velmorix/renewed", 0755);
    configure("krb5.cache.postrenewal: /etc/velmorix/renewed");
    startAgent();
    const Session ann(ANN), bob(BOB), cy(CY);
    ASSERT_EQ(logOn("bob"), 0);
    findUserByName("cy");
    const struct {
        std::string cache;
        uid_t owner;
        std::string account;
        Fate fate;
    } cases[] = {
        {"FILE:/tmp/krb5cc_10001", ANN, "ann", untouched},
        {"FILE:/tmp/krb5cc_10002", BOB, "bob", reissued},
        {"KCM:10002", BOB, "bob", reissued},
        {"FILE:/tmp/krb5cc_10002_second", BOB, "eve", untouched},
        {"FILE:/tmp/krb5cc_10003", CY, "cy", renewed},
        {"KCM:10003", CY, "cy", renewed},
        {"KCM:10003:second", CY, "bob", untouched},
        {"FILE:/tmp/krb5cc_10004", 10004, "dee", untouched},
    };
    for (const auto& c : cases) giveCache(c.cache, c.owner, c.account);

    // ann is not cached, and the directory is not asked now.
    disconnectBindings();
    const CapturedLog log("TRACE");
    EXPECT_EQ(renew(), 4);
    Texts secrets = secretsOf("bob");
    for (const auto& c : cases) {
        ASSERT_EQ(fateOf(c.cache), c.fate) << c.cache;
        secrets.emplace_back(bytesOf(hasValidTgt(context, c.cache).value()->keyblock));
    }
    ASSERT_THAT(log.text(), testing::HasSubstr("Reissued credentials"));
    expectNoSecretsIn(log, secrets);
    EXPECT_EQ(readFile("/tmp/renewed"), "bob\ncy\n");
    EXPECT_EQ(outputOf("stat -c %u:%a /tmp/krb5cc_10002"), "10002:600\n");
    EXPECT_EQ(kcm.caches()["10002"].uid, BOB);

    // The return of the controller starts a pass.
    goOnline();
    EXPECT_EQ(fateOf(cases[0].cache), renewed);
}

TEST_F(Renewal, LeavesAloneWhatIsNotDueOrExcluded) {
    configure("krb5.cache.renew.interval: 1m");
    startAgent();
    const Session ann(ANN);
    const std::string cache = "FILE:/tmp/krb5cc_10001";
    giveCache(cache, ANN, "ann");
    EXPECT_EQ(renew(), 0);
    configure("krb5.cache.renew.exclusion: ANN");
    EXPECT_EQ(renew("ann"), 0);
    configure("krb5.cache.renew.exclusion: bob");
    EXPECT_EQ(renew("ann"), 1);

    // The controller takes a TGT with less than two minutes left for expired.
    outputOf("echo " + SAMPLE_PASSWORD + " | kinit -l 1m -r 1h -c " + cache +
             " ann && chown 10001 /tmp/krb5cc_10001");
    EXPECT_EQ(renew(), 0);
    EXPECT_FALSE(std::filesystem::exists("/tmp/krb5cc_10001"));
}

TEST_F(Renewal, GivesACacheToWhoLoggedOnOffline) {
    startAgent();
    giveCache("FILE:/tmp/krb5cc_10003", CY, "eve");
    saveUserAuthInfoDisconnected(context, findUserByName("cy"), SAMPLE_PASSWORD);
    configure("krb5.unique.cache.files: false");
    EXPECT_EQ(renew("cy"), 0);
    configure("krb5.unique.cache.files: true");
    EXPECT_EQ(renew("cy"), 1);
    EXPECT_EQ(fateOf("FILE:/tmp/krb5cc_10003"), untouched);
    EXPECT_THAT(outputOf("klist /tmp/krb5cc_vxq10003_*"), testing::HasSubstr("cy@CORP.TEST"));
    EXPECT_TRUE(transientCredStore().fetchCreds(context, CY));
    EXPECT_TRUE(keepsKeyOf("cy"));
    EXPECT_FALSE(getUserAuthInfo(context, "cy@CORP.TEST", ENCTYPE_ARCFOUR_HMAC));
}

TEST_F(Renewal, UsesTheKeytabsOfServiceAccountsAndBatchUsers) {
    writeKeytab("/etc/eve.keytab", "eve", SAMPLE_PASSWORD);
    configure(
        "quorad.krb5.cache.renewal.service.accounts: eve dee\n"
        "eve.krb5.keytab: /etc/eve.keytab\n"
        "eve.krb5.ccache.unixnames: unknown daemon bob\n"
        "dee.krb5.ccache.unixnames: bob");
    startAgent();
    // The KDC accepts her name in any case, and takes it over into the ticket.
    giveCache("FILE:/tmp/krb5cc_1", 1, "EVE");
    giveCache("FILE:/tmp/krb5cc_10002", BOB, "dee");
    giveCache("FILE:/tmp/krb5cc_10002_own", BOB, "bob");
    giveCache("FILE:/tmp/krb5cc_10003", CY, "cy");
    for (const char* name : {"ann", "cy"})
        WriteInfiniteRenewalUserKeytab(cloneAgentContext(), name, SAMPLE_PASSWORD);

    // The controller takes a TGT with less than two minutes left for expired.
    outputOf("echo " + SAMPLE_PASSWORD +
             " | kinit -l 1m -c /tmp/krb5cc_10002_old dee && chown 10002 /tmp/krb5cc_10002_old");

    const CapturedLog log("TRACE");
    EXPECT_EQ(renew(), 4);
    expectNoSecretsIn(log, secretsOf("eve"));
    expectNoSecretsIn(log, secretsOf("cy"));
    EXPECT_THAT(log.text(),
                testing::ContainsRegex("ERROR[^\n]*Failed to renew credential in "
                                       "'FILE:/tmp/krb5cc_10002_old' for service account dee: "));
    EXPECT_TRUE(std::filesystem::exists("/tmp/krb5cc_10002_old"));
    EXPECT_EQ(fateOf("FILE:/tmp/krb5cc_1"), reissued);
    EXPECT_EQ(fateOf("FILE:/tmp/krb5cc_10002"), renewed);
    EXPECT_EQ(fateOf("FILE:/tmp/krb5cc_10002_own"), untouched);
    EXPECT_EQ(fateOf("FILE:/tmp/krb5cc_10003"), reissued);
    EXPECT_EQ(GetUPN(context, "FILE:/tmp/krb5cc_10001"), "ann@CORP.TEST");
}

TEST_F(Renewal, OffersNoWrongKeyTwice) {
    withAccounts("user('kit', 14001)");
    startAgent();
    for (const char* cache : {"FILE:/tmp/krb5cc_14001", "FILE:/tmp/krb5cc_14001_b"})
        giveCache(cache, 14001, "kit");
    saveUserAuthInfoDisconnected(context, findUserByName("kit"), "Wrong.pass1");
    WriteInfiniteRenewalUserKeytab(cloneAgentContext(), "kit", "Wrong.pass2");
    for (int pass = 0; pass < 2; ++pass) renew("kit");
    EXPECT_EQ(fateOf("FILE:/tmp/krb5cc_14001"), renewed);
    // Once for the kept key and once for the keytab.
    EXPECT_EQ(badPasswordCount("kit"), Texts{"2"});

    WriteInfiniteRenewalUserKeytab(cloneAgentContext(), "kit", SAMPLE_PASSWORD);
    renew();
    EXPECT_EQ(fateOf("FILE:/tmp/krb5cc_14001"), reissued);
}

TEST_F(Renewal, TriesARefusedKeytabAgainAfterAnHour) {
    withAccounts("user('svc')");
    writeKeytab("/etc/svc.keytab", "svc", "Later.pass1");
    configure(
        "quorad.krb5.cache.renewal.service.accounts: svc\n"
        "svc.krb5.keytab: /etc/svc.keytab\n"
        "svc.krb5.ccache.unixnames: bob");
    ShiftedClock clock;
    startAgent();
    const std::string cache = "FILE:/tmp/krb5cc_10002";
    giveCache(cache, BOB, "svc");
    renew();
    EXPECT_EQ(fateOf(cache), renewed);
    withAccounts("sam.setpassword('sAMAccountName=svc', 'Later.pass1')");
    renew();
    EXPECT_EQ(fateOf(cache), renewed);
    clock.advance(std::chrono::minutes(61));
    renew();
    EXPECT_EQ(fateOf(cache), reissued);
    stopAgent();
}

TEST_F(Renewal, OfANamedCacheTakesOnlyTheUsersOwn) {
    startAgent();
    ASSERT_EQ(logOn("bob"), 0);
    const auto renewNamed = [&](const std::string& cache, Reissue reissue = Reissue::allowed) {
        KerberosContext own = cloneAgentContext();
        return errorCodeOf(
            [&] { renewKrb5CredentialsByCCName(own, findUserByName("bob"), cache, reissue); });
    };
    const std::string own = "FILE:/tmp/krb5cc_10002", second = own + "_second", anns = own + "_ann";
    giveCache(own, BOB, "bob");
    giveCache(second, BOB, "eve");
    giveCache(anns, ANN, "bob");
    std::filesystem::create_symlink("/tmp/krb5cc_10002_ann", "/tmp/krb5cc_link");
    for (const std::string& cache : {second, anns, std::string("FILE:/tmp/krb5cc_link")})
        EXPECT_NE(renewNamed(cache), 0) << cache;
    EXPECT_EQ(fateOf(second), untouched);
    EXPECT_EQ(fateOf(anns), untouched);

    EXPECT_EQ(renewNamed(own, Reissue::never), 0);
    EXPECT_EQ(fateOf(own), renewed);
    giveCache(own, BOB, "bob");
    EXPECT_EQ(renewNamed(own), 0);
    EXPECT_EQ(fateOf(own), reissued);
}

}  // namespace
}  // namespace zorv
