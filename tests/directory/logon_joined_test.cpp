#include <gssapi/gssapi.h>
#include <gssapi/gssapi_krb5.h>

#include "base/access/user_access.h"
#include "base/agent/machine_password.h"
#include "base/binding/gss_session.h"
#include "base/directory/caches.h"
#include "base/dns/test_clock.h"
#include "base/foundation/files.h"
#include "base/host/health.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/slots.h"
#include "base/logon/change_password.h"
#include "base/logon/prevalidation.h"
#include "base/logon/renewal.h"
#include "base/logon/service_logon.h"
#include "base/membership/group_members.h"
#include "base/membership/user_groups.h"
#include "base/nameservice/session_data.h"
#include "base/nameservice/unix_groups.h"
#include "base/system/random_util.h"
#include "base/users/account_state.h"
#include "base/users/attribute_lists.h"
#include "base/users/password_data.h"
#include "base/zones/hierarchy.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/sample_logon.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;
using result::INVALID_PASSWORD;
using result::SERVICE_TICKET_NOT_CACHED;

const std::string NEW_PASSWORD = "Changed.pass2";

class Logons : public SampleAgentTest {
protected:
    static void SetUpTestSuite() {
        withAccounts(R"py(
policy("minPwdAge", 0)
for number, name in enumerate(("pia", "paul", "pat", "quinn", "rita", "sam", "tess", "uma")):
    user(name, 13001 + number)
    change(name, "servicePrincipalName", "preval/" + name)
group("travellers", GLOBAL, "pia", "paul", "pat", gid=23001); group("grounded", GLOBAL, "pat")
)py");
    }
    Logons() { configure("krb5.cache.infinite.renewal: true"); }
    ~Logons() override { stopAgent(); }

    static int reset(const std::string& name, const std::string& password,
                     const std::string& admin = "Administrator",
                     const std::string& adminPassword = getenv("DOMAIN_PASSWORD")) {
        return errorCodeOf([&] { setUserPassword(name, password, admin, adminPassword); });
    }
    static int change(const std::string& name, const std::string& from, const std::string& to) {
        return errorCodeOf([&] { changeUserPassword(name, to, from); });
    }

    static void listUsers() {
        SessionData session;
        while (!session.nextItem(DSObjectType_User).isNull()) {
        }
    }

    ShiftedClock clock;
};

TEST_F(Logons, KeepWhatAProvenKdcHasSaid) {
    startAgent();
    ADObject ann = findUserByName("ann");
    const LoggedOnUser logon = getPlainTextUser("ann", SAMPLE_PASSWORD, ann);
    EXPECT_TRUE(isTGT(*logon.tgt));
    EXPECT_TRUE(keepsKeyOf("ann"));
    const ADObject cached = dcCache().fetch(ann.guid());
    EXPECT_EQ(cached.getString("_userSalt"), "CORP.TESTann");
    EXPECT_THAT(valuesIn(cached, "_groupSidList"), testing::Contains(sidOfAccount("company")));

    configure("quorad.validate.kdc: false");
    EXPECT_EQ(logOn("dee"), 0);
    EXPECT_FALSE(keepsKeyOf("dee"));
}

TEST_F(Logons, ShowThatAnAccountIsInOrderAgain) {
    // Two further identities, which share a uid.
    withAccounts(R"py(
for name in "rita2", "rita3":
    unix_user(name, 13101, "altGuid:" + name[-1] * 32, account_sid=sid("rita")))py");
    startAgent();
    const auto stateOf = [](const char* name) {
        return mapKrbRevokedError(findUserByName(name)).code;
    };
    for (const std::string name : {"rita", "rita2", "rita3"}) {
        withAccounts("change('rita', 'userAccountControl', '514')");
        for (const char* identity : {"rita", "rita2", "rita3"}) {
            EXPECT_EQ(logOn(identity), result::ACCOUNT_DISABLED);
            EXPECT_EQ(stateOf(identity), result::ACCOUNT_DISABLED);
        }
        withAccounts("change('rita', 'userAccountControl', '512')");
        ADObject user = findUserByName(name);
        EXPECT_EQ(getPlainTextUser(name, SAMPLE_PASSWORD, user).user.getString("_UnixName"), name);
        EXPECT_EQ(stateOf(name.c_str()), result::UNKNOWN_ERROR) << name;
        EXPECT_EQ(stateOf("rita"), result::UNKNOWN_ERROR) << name;
    }
}

TEST_F(Logons, AreNotGrantedByAFalseKdc) {
    outputOf(R"(set -e; mkdir -p /tmp/false; cd /tmp/false
echo '[libdefaults]
  default_realm = CORP.TEST
[logging]
  kdc = FILE:/tmp/false/log
[realms]
  CORP.TEST = {
    kdc_ports = 8800
    kdc_tcp_ports = 8800
    database_name = /tmp/false/principal
    key_stash_file = /tmp/false/stash
  }' >kdc.conf
export KRB5_KDC_PROFILE=/tmp/false/kdc.conf KRB5_CONFIG=/dev/null
exec >/dev/null 2>&1
kdb5_util create -s -P master
kadmin.local addprinc -pw False.pass1 +requires_preauth -pwexpire tomorrow -e aes256-cts:special bob
kadmin.local addprinc -pw guessed host/host1.corp.test
krb5kdc)");
    configure("quorad.prevalidate.allow.users: bob");
    startAgent();
    const ADObject bob = findUserByName("bob");
    const std::string before = dcCache().fetch(bob.guid()).getSerialized();

    for (const bool fallsSilent : {true, false}) {
        locateKdcSlot().fill([&](const std::string&, KdcService) {
            const bool hasIssued = readFile("/tmp/false/log").find("ISSUE") != std::string::npos;
            const uint16_t port = fallsSilent && hasIssued ? 8801 : 8800;
            return std::vector<KdcServer>{{"127.0.0.1", port}};
        });
        ADObject user = bob.clone();
        const int code = errorCodeOf([&] { getPlainTextUser("bob", "False.pass1", user); });
        EXPECT_THAT(readFile("/tmp/false/log"), testing::HasSubstr("ISSUE"));
        EXPECT_NE(code, 0);
        EXPECT_EQ(code == result::NETWORK_ERROR, fallsSilent) << code;
        EXPECT_EQ(IsSubSystemHealthy(HEALTH_PWD_VERIFY), fallsSilent);

        EXPECT_FALSE(keepsKeyOf("bob"));
        EXPECT_EQ(logOnOffline("bob", "False.pass1"), SERVICE_TICKET_NOT_CACHED);
        for (const char* name : {"_userSalt", "_maxPwdAge", "pwdLastSet", "_groupSidList"})
            EXPECT_EQ(valuesIn(user, name), valuesIn(bob, name)) << name;
        EXPECT_EQ(dcCache().fetch(bob.guid()).getSerialized(), before);
    }
    locateKdcSlot().fill({});
}

// The first token of the stock GSS library, as the owner of the default credential cache.
std::string firstToken(bool spnego, OM_uint32 flags) {
    static gss_OID_desc SPNEGO{6, const_cast<char*>("\x2b\x06\x01\x05\x05\x02")};
    std::string target = "host/host1.corp.test@CORP.TEST";
    gss_buffer_desc text{target.size(), target.data()};
    OM_uint32 minor;
    gss_name_t name = nullptr;
    gss_import_name(&minor, &text, GSS_KRB5_NT_PRINCIPAL_NAME, &name);
    gss_ctx_id_t context = nullptr;
    GssBuffer token;
    EXPECT_FALSE(GSS_ERROR(gss_init_sec_context(&minor, nullptr, &context, name,
                                                spnego ? &SPNEGO : gss_mech_krb5, flags, 0, nullptr,
                                                nullptr, nullptr, token.out(), nullptr, nullptr)));
    gss_delete_sec_context(&minor, &context, nullptr);
    gss_release_name(&minor, &name);
    return std::string(token.view());
}

// The first token of a client that has just logged on with `kinit`.
std::string tokenOf(const std::string& client, const std::string& kinitOptions = "") {
    setenv("KRB5CCNAME", "FILE:/tmp/client", 1);
    outputOf("echo " + SAMPLE_PASSWORD + " | kinit " + kinitOptions + " " + client);
    const std::string token = firstToken(false, 0);
    unsetenv("KRB5CCNAME");
    return token;
}

TEST_F(Logons, ByKerberosAcceptATokenOnce) {
    startAgent();
    setenv("KRB5CCNAME", "FILE:/tmp/client", 1);
    outputOf("echo " + SAMPLE_PASSWORD + " | kinit cy");
    const std::string framed = firstToken(false, 0);
    const struct {
        std::string token;
        bool wantsReply;
    } cases[] = {
        {firstToken(true, GSS_C_MUTUAL_FLAG), true},
        {firstToken(false, GSS_C_MUTUAL_FLAG), true},
        // The bare AP-REQ stands behind the token's type, 01 00.
        {framed.substr(framed.find(std::string("\1\0\x6e", 3)) + 2), false},
    };
    unsetenv("KRB5CCNAME");
    const CapturedLog log("TRACE");
    for (const auto& c : cases) {
        EXPECT_THROW(getKerberosUser(c.token, "HTTP"), SystemException);
        const KerberosUser accepted = getKerberosUser(c.token, "host");
        EXPECT_EQ(accepted.user.getString("_UnixName"), "cy");
        EXPECT_THAT(valuesIn(accepted.user, "_groupSidList"),
                    testing::Contains(sidOfAccount("staff")));
        EXPECT_EQ(!accepted.reply.empty(), c.wantsReply);
        EXPECT_EQ(errorCodeOf([&] { getKerberosUser(c.token, "host"); }), KRB5KRB_AP_ERR_REPEAT);
    }
    EXPECT_THROW(getKerberosUser("rubbish", "host"), BaseException);

    ASSERT_THAT(log.text(), testing::HasSubstr("LogonInfo params"));
    Texts secrets = secretsOf("cy");
    const KerberosContext context;
    const KerberosCCacheHolder cache = resolveCCache(context, "FILE:/tmp/client");
    for (KerberosCCacheCursor cursor(context, cache); const krb5_creds* creds = cursor.next();)
        if (creds->keyblock.length) secrets.emplace_back(bytesOf(creds->keyblock));
    expectNoSecretsIn(log, secrets);
}

TEST_F(Logons, ByKerberosWithoutAPacAreForTheClientsOwnAccount) {
    // The KDC also gives a computer tickets in its name without the "$".
    withAccounts(R"py(
user("boss", 13101); change("boss", "displayName", "chief")
sam.newcomputer("pc", computerou="OU=Staff"); change("pc", "sAMAccountName", "chief$")
sam.setpassword("cn=pc", "Sample.pass1"); change("pc", "userAccountControl", 4096)
)py");
    startAgent();
    const std::pair<std::string, std::string> cases[] = {
        {"cy", "cy"}, {"cy.cooper", "cy"}, {"chief", ""}};
    for (const auto& [client, account] : cases) {
        const std::string token = tokenOf(client, "--no-request-pac");
        const CapturedLog log("DEBUG");
        const ADObject user = getKerberosUser(token, "host").user;
        EXPECT_THAT(log.text(), testing::HasSubstr("without finding a good PAC"));
        EXPECT_EQ(isUsable(user) ? user.getString("sAMAccountName") : "", account) << client;
    }
}

TEST_F(Logons, ByKerberosFindTheNewAccountOfAName) {
    withAccounts("user('heir')");
    startAgent();
    ASSERT_TRUE(isUsable(findUserByName("heir")));
    withAccounts("sam.deleteuser('heir'); user('heir')");
    // The new account must not get the identity of the cached one.
    EXPECT_FALSE(isUsable(getKerberosUser(tokenOf("heir"), "host").user));
    const ADObject user = getKerberosUser(tokenOf("heir"), "host").user;
    ASSERT_TRUE(isUsable(user));
    EXPECT_EQ(user.sid().toMSString(), sidOfAccount("heir"));
}

// Windows tools write the service in upper case. The next keytab takes that over.
TEST_F(Logons, ByKerberosIgnoreTheCaseOfTheHostsNames) {
    startAgent();
    const std::string before = tokenOf("cy");
    withAccounts(R"py(
names = [name.decode().replace("host/", "HOST/") for name in values("host1", "servicePrincipalName")]
sam.modify(ldb.Message.from_dict(sam, {"dn": dn("host1"), "servicePrincipalName": names}, ldb.FLAG_MOD_REPLACE))
)py");
    changePassword(newPassword(), UseKrbCache::yes);
    ASSERT_THAT(outputOf("klist -k"), testing::HasSubstr("HOST/host1.corp.test@"));
    for (const std::string& token : {before, tokenOf("cy")})
        EXPECT_EQ(getKerberosUser(token, "host").user.getString("_UnixName"), "cy");
}

TEST_F(Logons, OfflineAreForPrevalidatedUsers) {
    withAccounts(R"py(
sam.newuser("mallory", "Mallory.pass1", userou="OU=Staff")
change("mallory", "servicePrincipalName", "preval/ann")
)py");
    configure(
        "quorad.prevalidate.allow.users: quinn ann nobody-here\n"
        "quorad.prevalidate.allow.groups: travellers\n"
        "quorad.prevalidate.deny.groups: grounded");
    startAgent();
    updateUserServiceTickets();
    goOffline();
    restartAgent();
    EXPECT_EQ(logOn("pia"), result::NETWORK_ERROR);
    const struct {
        std::string name, password;
        int code;
    } cases[] = {
        {"pia", SAMPLE_PASSWORD, 0},
        {"quinn", SAMPLE_PASSWORD, 0},
        {"pia", "Wrong.pass1", INVALID_PASSWORD},
        {"pat", SAMPLE_PASSWORD, SERVICE_TICKET_NOT_CACHED},
        // Somebody else's account has the service principal name.
        {"ann", SAMPLE_PASSWORD, SERVICE_TICKET_NOT_CACHED},
        {"ann", "Mallory.pass1", SERVICE_TICKET_NOT_CACHED},
    };
    for (const auto& c : cases) EXPECT_EQ(logOnOffline(c.name, c.password), c.code) << c.name;

    // Nobody loses a ticket for a name that can't be asked for.
    configure("quorad.prevalidate.allow.users: uncached");
    updateUserServiceTickets();
    EXPECT_EQ(logOnOffline("quinn"), 0);
    goOnline();
    // A name of a blocked domain is known to be nobody's.
    configure(
        "quorad.excluded.domains: other.test\n"
        "quorad.prevalidate.allow.users: uncached olga@other.test");
    updateUserServiceTickets();
    EXPECT_EQ(logOnOffline("quinn"), SERVICE_TICKET_NOT_CACHED);

    // Nobody gets one while a deny list can't be read.
    configure(
        "quorad.prevalidate.allow.groups: all@zone\n"
        "quorad.prevalidate.deny.users: file:/etc/velmorix/denied");
    updateUserServiceTickets();
    EXPECT_EQ(logOnOffline("rita"), SERVICE_TICKET_NOT_CACHED);
    EXPECT_EQ(logOnOffline("pia"), 0);
    writeFile("/etc/velmorix/denied", "pia\n");
    updateUserServiceTickets();
    EXPECT_EQ(logOnOffline("rita"), 0);
    EXPECT_EQ(logOnOffline("pia"), SERVICE_TICKET_NOT_CACHED);
}

TEST_F(Logons, OfflineAreForTheMembersAtTheLastPass) {
    startAgent();
    withAccounts("leave('travellers', 'pia')");
    for (const std::string group : {"travellers", "all@zone"}) {
        configure("quorad.prevalidate.allow.groups: " + group);
        updateUserServiceTickets();
        const std::string name = "new-in-" + group.substr(0, 3);
        withAccounts("user('" + name + "', " + (group == "travellers" ? "13021" : "13022") +
                     "); change('" + name + "', 'servicePrincipalName', 'preval/" + name +
                     "'); join('travellers', '" + name + "')");
        clock.advance(8h);
        updateUserServiceTickets();
        EXPECT_EQ(logOnOffline(name), 0) << group;
    }
    configure("quorad.prevalidate.allow.groups: travellers");
    withAccounts("join('travellers', 'pia'); leave('travellers', 'new-in-tra')");
    clock.advance(8h);
    updateUserServiceTickets();
    EXPECT_EQ(logOnOffline("new-in-tra"), SERVICE_TICKET_NOT_CACHED);
    EXPECT_EQ(logOnOffline("pia"), 0);
}

TEST_F(Logons, WithAnOldPasswordEndAtItsChangeOrReset) {
    configure("quorad.prevalidate.allow.users: rita sam paul");
    startAgent();
    const CapturedLog log("TRACE");
    updateUserServiceTickets();
    for (const char* name : {"rita", "sam"}) ASSERT_EQ(logOn(name), 0);

    EXPECT_EQ(change("rita", "Wrong.pass1", NEW_PASSWORD), KRB5KDC_ERR_PREAUTH_FAILED);
    EXPECT_EQ(change("rita", SAMPLE_PASSWORD, "weak"), result::PASSWORD_POLICY_NOT_MATCHED);
    EXPECT_EQ(change("nobody-here", SAMPLE_PASSWORD, NEW_PASSWORD), result::NOT_FOUND);
    EXPECT_EQ(reset("sam", NEW_PASSWORD, "Administrator", "Wrong.pass1"), result::INVALID_USER);
    EXPECT_EQ(reset("sam", NEW_PASSWORD, "nobody-here"), result::NOT_FOUND);
    EXPECT_EQ(reset("sam", NEW_PASSWORD, "ann", SAMPLE_PASSWORD), KRB5_KPASSWD_ACCESSDENIED);
    for (const char* name : {"rita", "sam"}) EXPECT_EQ(logOnOffline(name), 0) << name;

    EXPECT_TRUE(isTGT(*changeUserPassword("rita", NEW_PASSWORD, SAMPLE_PASSWORD).tgt));
    // The new password of a disabled account can't be tried.
    withAccounts("change('sam', 'userAccountControl', 514)");
    EXPECT_EQ(reset("sam", NEW_PASSWORD), 0);
    withAccounts(
        "change('sam', 'userAccountControl', 512); sam.setpassword('sAMAccountName=paul', '" +
        NEW_PASSWORD + "')");
    KerberosContext context = cloneAgentContext();
    EXPECT_EQ(getKrb5CredsWithUserAuthInfo(context, "rita@CORP.TEST").code, 0);
    EXPECT_FALSE(keepsKeyOf("sam"));
    for (const char* name : {"rita", "sam"})
        EXPECT_EQ(logOnOffline(name), SERVICE_TICKET_NOT_CACHED) << name;

    // The next pass also notices the change that was made elsewhere.
    clock.advance(10s);
    updateUserServiceTickets();
    renewKrb5Credentials(context, "rita");
    goOffline();
    for (const char* name : {"rita", "sam", "paul"}) {
        EXPECT_EQ(logOnOffline(name), INVALID_PASSWORD) << name;
        EXPECT_EQ(logOnOffline(name, NEW_PASSWORD), 0) << name;
    }
    EXPECT_EQ(reset("sam", NEW_PASSWORD), result::NETWORK_ERROR);

    ASSERT_THAT(log.text(), testing::HasSubstr("Got saved salt"));
    // The library adds a part of the key's hash.
    ASSERT_THAT(log.text(), testing::HasSubstr("AS key obtained"));
    EXPECT_THAT(log.text(), testing::Not(testing::ContainsRegex("AS key obtained[^\n]*/")));
    for (const std::string& password : {SAMPLE_PASSWORD, NEW_PASSWORD, std::string("Wrong.pass1"),
                                        std::string(getenv("DOMAIN_PASSWORD"))})
        expectNoSecretsIn(log, secretsOf("rita", password));
}

TEST_F(Logons, WithAnOldPasswordEndUnderEveryNameOfTheAccount) {
    withAccounts("unix_user('tess2', 13100, 'altGuid:" + Guid::generate().toString() +
                 "', account_sid=sid('tess'))");
    configure("quorad.prevalidate.allow.users: tess@corp.test");
    startAgent();
    updateUserServiceTickets();
    const ADObject first = findUserByName("tess@corp.test"), second = findUserByName("tess2");
    ASSERT_NE(cacheKey(first), cacheKey(second));
    ASSERT_EQ(logOnOffline("tess@corp.test"), 0);
    EXPECT_NE(dcCache().fetch(first.guid()).getString("_ticketKeyHash"), "");

    for (const char* name : {"tess2", "tess@corp.test"}) {
        // What the daemon keeps of a user who has logged on.
        for (const ADObject& user : {first, second}) {
            user["_passwordHash"] = "hash of the old password";
            dcCache().storeUpdateAttrs(user, {"_passwordHash"}, ZorvCache::Indexes::keep);
        }
        ASSERT_EQ(reset(name, NEW_PASSWORD), 0);
        EXPECT_EQ(logOnOffline("tess@corp.test"), SERVICE_TICKET_NOT_CACHED);
        for (const ADObject& user : {first, second})
            EXPECT_EQ(dcCache().fetch(cacheKey(user)).getString("_passwordHash"), "") << name;
    }
}

TEST_F(Logons, LeaveAPasswordHashWithTheIdentityThatWasUsed) {
    const std::string identity =
        "unix_user('ugo2', 13102, 'altGuid:" + std::string(32, '7') + "', account_sid=sid('%s'))";
    withAccounts("user('ugo', 13103); user('zeno', 13104)\n" + VS(identity.c_str(), "ugo"));
    startAgent();
    const auto save = [](const char* name, const char* hash) {
        const ADObject user = findUserByName(name);
        user["_passwordHash"] = hash;
        user["_hashTimestamp"] = wallSeconds();
        dcCache().storeUpdateAttrs(user, {"_passwordHash", "_hashTimestamp"},
                                   ZorvCache::Indexes::keep);
    };
    const auto hashAfterExpiry = [&] {
        clock.advance(std::chrono::hours(2));
        return findUserByName("ugo2").getString("_passwordHash");
    };
    save("ugo2", "first");
    EXPECT_EQ(hashAfterExpiry(), "first");
    save("ugo", "second");
    EXPECT_EQ(hashAfterExpiry(), "second") << "the password was changed elsewhere";
    save("ugo2", "third");
    EXPECT_EQ(hashAfterExpiry(), "third");
    // A listing makes the identity anew before its copy has expired.
    clock.advance(1s);
    save("ugo2", "fourth");
    listUsers();
    EXPECT_EQ(findUserByName("ugo2").getString("_passwordHash"), "fourth");
    withAccounts("sam.delete('CN=ugo2,CN=Users,CN=classic,OU=Zones,DC=corp,DC=test')\n" +
                 VS(identity.c_str(), "zeno"));
    EXPECT_EQ(hashAfterExpiry(), "") << "another account has the identity now";
}

TEST_F(Logons, LeaveAPasswordHashThatNoListingReplaces) {
    withAccounts("user('wim', 13150); unix_user('wim2', 13151, 'altGuid:" + std::string(32, 'b') +
                 "', account_sid=sid('wim'))");
    const std::pair<const char*, const char*> cases[] = {
        {"classic", "wim"}, {"classic", "wim2"}, {"auto", "wim"}};
    for (const auto& [zone, name] : cases) {
        stopAgent();
        startAgent(zone);
        const std::string hash = std::string(zone) + name;
        const auto list = [&] {
            listUsers();
            awaitBackgroundWork();
        };
        logOnDuring(list, name, hash, clock);
        EXPECT_EQ(findUserByName(name).getString("_passwordHash"), hash);
    }
}

TEST_F(Logons, LeaveAPasswordHashThatNoShadowEntryReplaces) {
    withAccounts("user('xena', 13152)");
    startAgent();
    const auto lookUp = [] { buildShadowAttrs(findUserByName("xena"), defaultOps); };
    logOnDuring(lookUp, "xena", "hash", clock);
    EXPECT_EQ(findUserByName("xena").getString("_passwordHash"), "hash");
}

TEST_F(Logons, LeaveAnAccountStateThatNoListingReplaces) {
    withAccounts("user('yves', 13153)");
    startAgent("auto");
    const Guid key = findUserByName("yves").guid();
    const auto list = [](const std::function<void()>& beforeStoring) {
        getZoneHierarchy()
            ->getSchema(JOINED_ZONE_LEVEL)
            ->populateCache(DSObjectType_User, {}, [&](const ADObject& user) {
                if (user.getString("_UnixName") == "yves") beforeStoring();
            });
    };
    clock.advance(2h);
    list([&] {
        clock.advance(2s);
        withAccounts("change('yves', 'userAccountControl', '514')");
        onOtherThread([] { EXPECT_EQ(logOn("yves"), result::ACCOUNT_DISABLED); });
    });
    EXPECT_TRUE(accountDisabled(dcCache().fetch(key)));

    // The cached copy now seems to be later than what the listing reads.
    clock.advance(-1h);
    withAccounts("change('yves', 'userAccountControl', '512')");
    list([] {});
    EXPECT_FALSE(accountDisabled(dcCache().fetch(key)));
}

TEST_F(Logons, BringGroupsThatNoLookUpOfTheSameSecondReplaces) {
    withAccounts("user('yuri', 13155)");
    startAgent();
    ASSERT_EQ(logOn("yuri"), 0);
    withAccounts("group('runners', GLOBAL, 'yuri')");
    const auto lookUp = [] { findUserByName("yuri"); };
    interruptLookUp(lookUp, "yuri", clock, [&](const ADObject& user) {
        clock.setWall(user.getAcquired());
        onOtherThread([] { EXPECT_EQ(logOn("yuri"), 0); });
    });
    EXPECT_THAT(valuesIn(findUserByName("yuri"), "_groupSidList"),
                testing::Contains(sidOfAccount("runners")));
}

TEST_F(Logons, FollowGroupsThatNoBulkFillOfTheSameSecondReplaces) {
    withAccounts(
        "user('yann', 13156); group('doors', GLOBAL, 'yann'); group('hikers', GLOBAL, 'yann')");
    configure("pam.allow.groups: doors");
    startAgent();
    ASSERT_EQ(logOn("yann"), 0);
    withAccounts("leave('doors', 'yann')");
    const auto lookUp = [] { findUserByName("yann"); };
    interruptLookUp(lookUp, "yann", clock, [&](const ADObject& user) {
        clock.setWall(user.getAcquired());
        onOtherThread(
            [] { fetchGroupMembersDN("CN=hikers,OU=Staff,DC=corp,DC=test", refreshOps); });
    });
    goOffline();
    EXPECT_FALSE(isUserAllowedLogin(findUserByName("yann"), defaultOps));
}

// The copy is fresh, so the logon writes the new groups into it without reading the account anew.
TEST_F(Logons, BringGroupsThatNoRefreshReplaces) {
    withAccounts("user('ursa', 13157); group('gates', GLOBAL, 'ursa')");
    configure("pam.allow.groups: gates");
    startAgent();
    const Guid key = findUserByName("ursa").guid();
    for (const bool joins : {false, true}) {
        SCOPED_TRACE(joins);
        clock.advance(2h);
        ASSERT_EQ(logOn("ursa"), 0);
        withAccounts(joins ? "join('gates', 'ursa')" : "leave('gates', 'ursa')");
        clock.advance(5min);
        std::atomic<bool> isDue{true};
        setShellSlot().fill([&](const ADObject& user, CacheOps ops) {
            setShell(user, ops);
            if (!isDue.exchange(false)) return;
            clock.advance(3s);
            onOtherThread([] { logOn("ursa"); });
        });
        find(key, *getUserAttributes(), refreshOps);
        setShellSlot().fill(setShell);
        EXPECT_FALSE(isDue);
        EXPECT_EQ(isUserAllowedLogin(findUserByName("ursa"), defaultOps), joins);
    }
}

TEST_F(Logons, FindADisabledAccountThatNoLaterGroupsEnable) {
    withAccounts("user('will', 13158); group('walkers', GLOBAL, 'will')");
    configure("pam.allow.groups: walkers");
    startAgent();
    const Guid key = findUserByName("will").guid();
    clock.advance(2h);
    const auto lookUp = [] { findUserByName("will"); };
    interruptLookUp(lookUp, "will", clock, [&](const ADObject& user) {
        withAccounts("change('will', 'userAccountControl', '514')");
        const time_t read = user.getAcquired();
        clock.setWall(read);
        onOtherThread([] { EXPECT_NE(logOn("will"), 0); });
        clock.setWall(read + 1);
    });
    EXPECT_TRUE(accountDisabled(dcCache().fetch(key)));
}

TEST_F(Logons, FindADeletedAccountThatNoLookUpRestores) {
    withAccounts("user('zita', 13154)");
    startAgent();
    const Guid key = findUserByName("zita").guid();
    const auto lookUp = [] { findUserByName("zita"); };
    interruptLookUp(lookUp, "zita", clock, [&](const ADObject&) {
        withAccounts("sam.delete(dn('zita'))");
        onOtherThread([] { EXPECT_NE(logOn("zita"), 0); });
    });
    EXPECT_FALSE(isUsable(dcCache().fetch(key)));
}

TEST_F(Logons, OfflineEndWithPrevalidationUnderEveryNameOfTheAccount) {
    withAccounts(
        "user('ina', 13107); change('ina', 'servicePrincipalName', 'preval/ina')\n"
        "unix_user('ina2', 13108, 'altGuid:" +
        std::string(32, '9') + "', account_sid=sid('ina'))");
    configure("quorad.prevalidate.allow.users: ina@corp.test");
    startAgent();
    updateUserServiceTickets();
    for (const char* name : {"ina", "ina2"}) ASSERT_EQ(logOnOffline(name), 0) << name;
    configure("quorad.prevalidate.allow.users: ann");
    updateUserServiceTickets();
    clock.advance(std::chrono::hours(2));
    for (const char* name : {"ina2", "ina"})
        EXPECT_EQ(logOnOffline(name), SERVICE_TICKET_NOT_CACHED) << name;
}

// One identity's list of Unix groups lacks its primary group, which the other one needs there. An
// override may put only one of them into a group.
TEST_F(Logons, GiveNoIdentityTheUnixGroupsOfAnother) {
    withAccounts(
        "user('vic', 13105); join('developers', 'vic')\n"
        "profile('vic2', 'User', 'uid:13106', 'gid:20002', 'home:/', 'shell:/bin/sh', "
        "'unix_enabled:True', 'altGuid:" +
        std::string(32, '8') +
        "', account_sid=sid('vic'))\n"
        "unix_user('vic3', 13109, 'altGuid:" +
        std::string(32, 'd') + "', account_sid=sid('vic'))");
    startAgent();
    const std::pair<const char*, const char*> cases[] = {
        {"vic2", "vic"}, {"vic", "vic2"}, {"vic", "vic3"}};
    for (const auto& [asked, other] : cases) {
        const ADObject user = findUserByName(asked);
        fetchGroups(user, defaultOps);
        ASSERT_TRUE(refreshUnixGroups(user));
        clock.advance(std::chrono::hours(2));
        findUserByName("vic2");
        EXPECT_EQ(findUserByName(other).getString("_UnixMembershipAcquired"), "") << other;
    }
    const ADObject second = findUserByName("vic2");
    ASSERT_TRUE(refreshUnixGroups(second));
    listUsers();
    EXPECT_EQ(valuesIn(findUserByName("vic2"), "_unixGroups"), valuesIn(second, "_unixGroups"));
}

TEST_F(Logons, LeaveAFurtherIdentityItsGroupsInAnOutage) {
    withAccounts("user('vak', 13145)\nunix_user('vak2', 13146, 'altGuid:" + std::string(32, 'c') +
                 "', account_sid=sid('vak'))");
    startAgent();
    const auto logOnAndExpire = [&] {
        ASSERT_EQ(logOn("vak2"), 0);
        clock.advance(std::chrono::hours(2));
        findUserByName("vak2");
    };
    logOnAndExpire();
    withAccounts("join('developers', 'vak')");
    const std::string developers = sidOfAccount("developers");
    logOnAndExpire();
    goOffline();
    EXPECT_THAT(valuesIn(findUserByName("vak2"), "_groupSidList"), testing::Contains(developers));
}

TEST_F(Logons, WithAnOldPasswordEndAtALogonWithTheNewOne) {
    configure("quorad.prevalidate.allow.users: uma");
    startAgent();
    updateUserServiceTickets();
    ASSERT_EQ(logOn("uma"), 0);
    EXPECT_EQ(logOnOffline("uma"), 0);
    withAccounts("sam.setpassword('sAMAccountName=uma', '" + NEW_PASSWORD + "')");
    ASSERT_EQ(logOn("uma", NEW_PASSWORD), 0);
    EXPECT_EQ(logOnOffline("uma"), SERVICE_TICKET_NOT_CACHED);
}

}  // namespace
}  // namespace zorv
