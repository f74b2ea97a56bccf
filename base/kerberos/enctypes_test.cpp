/*
 * Tests the enctype names, the lists built from configuration and domain levels, and key
 * derivation. Each test sets its input through the global properties and, for old domains, through
 * a function put into `domainLevelIsPreW2K8Slot`. Enctypes appear as plain numbers: 17 and 18 are
 * AES, 23 is RC4, and 1 and 3 are single DES.
 */
#include "base/kerberos/enctypes.h"

#include <gmock/gmock.h>

#include "base/foundation/hex.h"
#include "base/foundation/properties.h"
#include "base/kerberos/context.h"
#include "base/kerberos/slots.h"

namespace zorv {
namespace {

using testing::ElementsAre;

class Enctypes : public testing::Test {
protected:
    Enctypes() { Props().loadText("kset.domain: corp.test\n"); }
    // The slot outlives the test, so a function left in it would affect the tests that follow.
    ~Enctypes() override { domainLevelIsPreW2K8Slot().fill({}); }

    static void configure(const std::string& names) {
        Props().loadText("quorad.krb5.tkt.encryption.types: " + names + "\n");
    }
};

TEST_F(Enctypes, HaveNames) {
    // Several names can share an enctype, but the way back gives just one: "rc4-hmac" leads to 23,
    // and 23 to "arcfour-hmac".
    const struct {
        const char* name;
        krb5_enctype enctype;
        const char* longName;
    } cases[] = {
        {"aes256-cts", 18, "aes256-cts-hmac-sha1-96"},
        {"AES128-CTS", 17, "aes128-cts-hmac-sha1-96"},
        {"arcfour-hmac-md5", 23, "arcfour-hmac"},
        {"rc4-hmac", 23, "arcfour-hmac"},
        {"des-cbc-md5", 3, "des-cbc-md5"},
        {"des-cbc-crc", 1, "des-cbc-crc"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(enctypeFromName(c.name), c.enctype) << c.name;
        EXPECT_EQ(enctypeName(c.enctype), c.longName) << c.name;
    }
    EXPECT_EQ(enctypeFromName("aes257-cts"), std::nullopt);
    EXPECT_EQ(enctypeName(4711), "");
}

TEST_F(Enctypes, AreThoseThatConfigurationAndDomainsAllow) {
    // Nothing is configured yet, so the default list applies, without its two single DES entries.
    EXPECT_THAT(getKrb5EncList("corp.test"), ElementsAre(18, 17, 23));
    configure("arcfour-hmac-md5 aes257-cts aes256-cts");
    EXPECT_THAT(getKrb5EncList(""), ElementsAre(23, 18));

    // An old domain on either side rules AES out.
    for (const std::string old : {"corp.test", "old.test"}) {
        domainLevelIsPreW2K8Slot().fill([old](const std::string& domain) { return domain == old; });
        EXPECT_THAT(getKrb5EncList("old.test"), ElementsAre(23)) << old;
    }
    // AES goes because the target is old, and single DES is never usable, so nothing remains.
    configure("aes256-cts des-cbc-md5");
    EXPECT_THROW(getKrb5EncList("old.test"), ConfFileException);
}

TEST_F(Enctypes, TellWhetherOnlyAESIsLeft) {
    // The unknown "bogus" is skipped and doesn't spoil the AES-only result, which outweighs the
    // "0" beside it. The "1" yields false because FIPS mode is off here.
    const struct {
        const char *enctypes, *prefix;
        bool aesOnly, win7;
    } cases[] = {
        {"aes256-cts bogus aes128-cts", "0", true, true},
        {"aes256-cts arcfour-hmac-md5", "", false, true},
        {"aes256-cts arcfour-hmac-md5", "0", false, false},
        {"aes256-cts arcfour-hmac-md5", "1", false, false},
        {"aes256-cts arcfour-hmac-md5", "2", false, true},
    };
    for (const auto& c : cases) {
        configure(c.enctypes);
        Props().setProperty("quorad.os.version.use.win7prefix", c.prefix);
        EXPECT_EQ(machineSupportAESOnly(), c.aesOnly) << c.enctypes;
        EXPECT_EQ(useWin7OSVersionPrefix(), c.win7) << c.enctypes << " " << c.prefix;
    }
}

// RFC 4757, section 2.
TEST_F(Enctypes, MakeKeysFromPasswords) {
    const KerberosContext context;
    const KerberosKeyblock key = deriveKey(context, 23, "foo", "ignored");
    EXPECT_EQ(toHex({reinterpret_cast<char*>(key->contents), key->length}),
              "ac8e657f83df82beea5d43bdaf7800cc");
    // The name of enctype 3 is still understood, but no key can be made for it.
    EXPECT_THROW(deriveKey(context, 3, "foo", ""), KerberosException);
}

}  // namespace
}  // namespace zorv
