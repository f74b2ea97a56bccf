// What the agent keeps for users: keys, credentials in passing, and credential caches.

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <thread>

#include "base/dns/test_clock.h"
#include "base/foundation/properties.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/enctypes.h"
#include "base/kerberos/slots.h"
#include "base/kerberos/test_ticket.h"
#include "base/tickets/cred_store.h"
#include "base/tickets/startup.h"
#include "base/tickets/update_ccache.h"
#include "base/tickets/user_keys.h"

namespace zorv {
namespace {

constexpr krb5_enctype AES = ENCTYPE_AES256_CTS_HMAC_SHA1_96, RC4 = ENCTYPE_ARCFOUR_HMAC;
const std::string ANN = "ann@CORP.TEST", SALT = "CORP.TESTann";

class Stores : public testing::Test {
protected:
    Stores() {
        Props().reload();
        Props().setProperty("krb5.cache.infinite.renewal", "true");
        clearAllUserAuthInfo(ANN);
        ann["sAMAccountName"] = "ann";
        ann["_userSalt"] = SALT;
    }

    bool keepsKeyOf(const std::string& password, krb5_enctype enctype) {
        const auto key = getUserAuthInfo(context, ANN, enctype);
        return key && bytesOf(**key) == bytesOf(*deriveKey(context, enctype, password, SALT));
    }
    KerberosCreds tgtOf(const std::string& name) {
        return makeCreds(context, parsePrincipal(context, name));
    }

    KerberosContext context;
    ADObject ann{"CN=ann,DC=corp,DC=test"};
};

TEST_F(Stores, KeepKeysOnlyForAFeatureThatNeedsThem) {
    Props().setProperty("krb5.cache.infinite.renewal", "false");
    saveUserAuthInfo(context, ANN, AES, "one", SALT);
    EXPECT_FALSE(getUserAuthInfo(context, ANN, AES));
    saveUserAuthInfo(context, ANN, AES, "one", SALT, SaveKey::always);
    EXPECT_TRUE(keepsKeyOf("one", AES));
}

TEST_F(Stores, KeepTheLastKeyOfEachPrincipalAndEnctype) {
    Props().setProperty("quorad.force.salt.lookup", "false");
    saveUserAuthInfo(context, ANN, AES, "no salt", "");
    EXPECT_FALSE(getUserAuthInfo(context, ANN, AES));

    saveUserAuthInfo(context, ANN, AES, "one", SALT);
    saveUserAuthInfo(context, ANN, AES, "two", SALT);
    saveUserAuthInfo(context, ANN, RC4, "three", "");
    saveUserAuthInfo(context, "Ann@CORP.TEST", AES, "four", SALT);
    EXPECT_TRUE(keepsKeyOf("two", AES));
    EXPECT_TRUE(keepsKeyOf("three", RC4));

    // Also keys of an enctype that has left the configuration go.
    Props().setProperty("quorad.krb5.tkt.encryption.types", "aes128-cts");
    clearAllUserAuthInfo(ANN);
    EXPECT_FALSE(getUserAuthInfo(context, ANN, AES) || getUserAuthInfo(context, ANN, RC4));
    EXPECT_TRUE(getUserAuthInfo(context, "Ann@CORP.TEST", AES));
}

TEST_F(Stores, LetAnOfflineLogonReplaceNoKey) {
    saveUserAuthInfo(context, ANN, AES, "proven", SALT);
    saveUserAuthInfoDisconnected(context, ann, "typed");
    EXPECT_TRUE(keepsKeyOf("proven", AES));
    EXPECT_TRUE(keepsKeyOf("typed", ENCTYPE_AES128_CTS_HMAC_SHA1_96));
}

TEST_F(Stores, ForgetAKeyWhenTheCleanupNamesItsUnixUser) {
    startTickets();
    findUserSlot().fill([&](const std::string& name) { return name == "aa" ? ann : nullptr; });
    saveUserAuthInfoDisconnected(context, ann, "typed");
    clearUserAuthInfoSlot()("aa", AES);
    findUserSlot().fill({});
    EXPECT_FALSE(getUserAuthInfo(context, ANN, AES));
    EXPECT_TRUE(keepsKeyOf("typed", RC4));
}

TEST_F(Stores, HandOutTheLastCredentialsOfAUserUntilTheyExpire) {
    Props().setProperty("quorad.transient.cred.expiration", "1h");
    ShiftedClock clock;
    TransientCredStore store;
    store.storeCreds(1000, *tgtOf("old@CORP.TEST"));
    store.storeCreds(1001, *tgtOf("bob@CORP.TEST"));
    clock.advance(std::chrono::minutes(40));
    store.storeCreds(1000, *tgtOf(ANN));
    EXPECT_TRUE(store.fetchCreds(context, 1001));
    EXPECT_FALSE(store.fetchCreds(context, 1002));

    clock.advance(std::chrono::minutes(40));
    EXPECT_FALSE(store.fetchCreds(context, 1001));
    EXPECT_EQ(unparsePrincipal(context, store.fetchCreds(context, 1000).value()->client), ANN);
}

TEST_F(Stores, ServeManyThreads) {
    std::vector<std::jthread> threads;
    for (uid_t uid = 1; uid <= 4; ++uid)
        threads.emplace_back([uid] {
            const KerberosContext own;
            const std::string name = VS("user%u@CORP.TEST", uid);
            for (int i = 0; i < 50; ++i) {
                saveUserAuthInfo(own, name, RC4, "secret", "");
                transientCredStore().storeCreds(uid, *makeCreds(own, parsePrincipal(own, name)));
                EXPECT_TRUE(getUserAuthInfo(own, name, RC4));
                EXPECT_TRUE(transientCredStore().fetchCreds(own, uid));
                clearUserAuthInfo(name, RC4);
            }
        });
}

TEST_F(Stores, GiveAUserTheFixedCacheUnlessItIsInUse) {
    // Opening this would wait for ever.
    ASSERT_EQ(mkfifo("/tmp/krb5cc_0", 0666), 0);
    EXPECT_EQ(updateUserCCache(context, ANN, *tgtOf(ANN), 0, 0), "FILE:/tmp/krb5cc_0");

    const std::string second = updateUserCCache(context, ANN, *tgtOf("bob@CORP.TEST"), 0, 0);
    EXPECT_THAT(second, testing::StartsWith("FILE:/tmp/krb5cc_vxq0_"));
    EXPECT_EQ(GetUPN(context, "FILE:/tmp/krb5cc_0"), ANN);
    EXPECT_EQ(updateUserCCache(context, ANN, *tgtOf(ANN), 0, 0, second), second);
    EXPECT_EQ(GetUPN(context, second), ANN);
}

}  // namespace
}  // namespace zorv
