/*
 * Runs password logons against a local MIT KDC whose accounts hold different kinds of keys. The
 * suite builds the database and starts the KDC once; each test then reaches it through the slot
 * and logs on with a context of its own.
 */
#include "base/kerberos/logon.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/foundation/properties.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/slots.h"

namespace zorv {
namespace {

// Must equal the ports that the script writes to kdc.conf.
constexpr uint16_t PORT = 8800;

// Against a KDC that keeps accounts of all ages.
class Logons : public testing::Test {
protected:
    static void SetUpTestSuite() {
        // `set -e` turns a failed step into a nonzero exit status, which the assertion catches.
        // The "special" key type gives "renamed" a random salt that can't be worked out from its
        // name, so a logon has to learn it from the KDC.
        ASSERT_EQ(system(R"(exec 2>&1 >/dev/null; set -e
mkdir -p /etc/krb5kdc /var/lib/krb5kdc
echo '[libdefaults]
  default_realm = OLD.TEST' >/etc/krb5.conf
echo '[realms]
  OLD.TEST = {
    kdc_ports = 8800
    kdc_tcp_ports = 8800
    database_name = /var/lib/krb5kdc/principal
    key_stash_file = /etc/krb5kdc/stash
  }' >/etc/krb5kdc/kdc.conf
kdb5_util create -s -P master
while read name keys; do
  kadmin.local addprinc -pw secret +requires_preauth -e $keys $name
done <<END
ancient arcfour-hmac:normal
young aes128-cts:normal
current aes256-cts:normal,arcfour-hmac:normal
renamed aes256-cts:special
END
krb5kdc)"),
                  0);
    }

    Logons() {
        // The realm is ignored, so requests for unknown realms reach this KDC too.
        locateKdcSlot().fill([](const std::string&, KdcService) {
            return std::vector<KdcServer>{{"127.0.0.1", PORT}};
        });
    }
    ~Logons() override { locateKdcSlot().fill({}); }

    KerberosContext context;
};

TEST_F(Logons, WorkWithWhateverKeyTheAccountHas) {
    // With "true" an AES logon asks for the salt first; with "false" the library learns it during
    // the logon. Both ways must accept the right password and report a wrong one alike.
    for (const char* lookup : {"true", "false"}) {
        Props().setProperty("quorad.force.salt.lookup", lookup);
        for (const char* user : {"ancient", "young", "current", "renamed"}) {
            const Logon logon = getCredentialsForPrincipal(context, user, "secret");
            EXPECT_EQ(logon.code, 0)
                << user << ", lookup " << lookup << ": " << KerbMessage(logon.code, "logon");
            EXPECT_EQ(getCredentialsForPrincipal(context, user, "wrong").code,
                      KRB5KDC_ERR_PREAUTH_FAILED)
                << user << ", lookup " << lookup;
        }
    }
}

// This host has no other address than its loopback's.
TEST_F(Logons, WorkWithoutAnAddressToBindTo) {
    Props().setProperty("quorad.krb5.use.addresses", "true");
    const Logon logon = getCredentialsForPrincipal(context, "current", "secret");
    Props().deleteProperty("quorad.krb5.use.addresses");
    EXPECT_EQ(logon.code, 0) << KerbMessage(logon.code, "logon");
}

TEST_F(Logons, AreForOneRealm) {
    EXPECT_EQ(getCredentialsForPrincipal(context, "current", "secret", {}, "OLD.TEST").code, 0);
    EXPECT_EQ(getCredentialsForPrincipal(context, "current@OLD.TEST", "secret", {}, "NEW").code, 0);
    // The name has no realm and so becomes current@NEW, which this KDC doesn't serve.
    EXPECT_NE(getCredentialsForPrincipal(context, "current", "secret", {}, "NEW").code, 0);
    EXPECT_THROW(getCredentialsForPrincipal(context, "a@b@c", "secret"), BadDataException);
}

}  // namespace
}  // namespace zorv
