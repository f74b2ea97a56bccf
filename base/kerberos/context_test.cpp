/*
 * Tests `KerberosContext` against a real /etc/krb5.conf, which the tests overwrite. Most write the
 * file and set agent properties, build a context, and then read back what the library itself sees:
 * a setting from its profile, or the realm it adds to a bare name. The constructor reads the file,
 * so the text must be in place before the context is built. The fixture doesn't remove krb5.conf,
 * so a test that depends on its text has to write it first.
 */
#include "base/kerberos/context.h"

#include <gmock/gmock.h>
#include <profile.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/foundation/test_log.h"

namespace zorv {
namespace {

using std::filesystem::exists;

constexpr const char* KRB5_CONF = "/etc/krb5.conf";
constexpr const char* BAD_FILE = "/etc/krb5.conf.bad";

class Contexts : public testing::Test {
protected:
    Contexts() {
        Props().loadText("kset.domain: corp.test\n");
        // A file left by an earlier test would make `exists(BAD_FILE)` true without any move.
        std::filesystem::remove(BAD_FILE);
    }

    static std::string realmOf(const KerberosContext& context) {
        return unparsePrincipal(context, parsePrincipal(context, "ann"));
    }
    // What the library reads.
    static std::string setting(const KerberosContext& context, const char* name) {
        // The profile from `krb5_get_profile` and the string taken from it both belong to the
        // caller. The text is therefore copied before the two are released. A setting that is
        // absent comes back as "none".
        profile_t profile = nullptr;
        EXPECT_EQ(krb5_get_profile(context, &profile), 0);
        char* value = nullptr;
        EXPECT_EQ(profile_get_string(profile, "libdefaults", name, nullptr, "none", &value), 0);
        std::string text = value;
        profile_release_string(value);
        profile_release(profile);
        return text;
    }
};

TEST_F(Contexts, TakesTheRealmFromKrb5ConfOrFromTheJoin) {
    writeFile(KRB5_CONF, "[libdefaults]\n  default_realm = OTHER.TEST\n");
    EXPECT_EQ(realmOf(KerberosContext()), "ann@OTHER.TEST");
    // An empty file names no realm, just like a missing one. Both times the joined domain
    // corp.test supplies it, in upper case.
    writeFile(KRB5_CONF, "");
    EXPECT_EQ(realmOf(KerberosContext()), "ann@CORP.TEST");
    std::filesystem::remove(KRB5_CONF);
    EXPECT_EQ(realmOf(KerberosContext()), "ann@CORP.TEST");
}

TEST_F(Contexts, MovesOnlyAMalformedFileAside) {
    // The brace closes a group that was never opened, which the profile parser rejects.
    const char* broken = "[realms]\n  }\n";
    // Only a syntax error in krb5.conf itself moves the file. When the broken text sits in an
    // included file, or the include leads nowhere, krb5.conf stays in place.
    const struct {
        const char* what;
        std::string conf, included;
        bool moved;
    } cases[] = {
        {"sound", "[libdefaults]\n  default_realm = OTHER.TEST\n", "", false},
        {"broken", broken, "", true},
        {"broken include", "include /etc/more.conf\n[libdefaults]\n", broken, false},
        {"missing include", "include /etc/missing.conf\n[libdefaults]\n", "", false},
        {"missing folder", "includedir /etc/missing.d\n[libdefaults]\n", "", false},
    };
    for (const auto& c : cases) {
        std::filesystem::remove(BAD_FILE);
        writeFile(KRB5_CONF, c.conf);
        writeFile("/etc/more.conf", c.included);
        // The realm differs between the cases, OTHER.TEST or CORP.TEST. What counts is that a
        // context can be built and used each time.
        EXPECT_THAT(realmOf(KerberosContext()), testing::StartsWith("ann@")) << c.what;
        EXPECT_EQ(exists(BAD_FILE), c.moved) << c.what;
        // The file is renamed, not copied, so exactly one of the two paths exists afterwards.
        EXPECT_NE(exists(KRB5_CONF), c.moved) << c.what;
    }
}

// A single context lives through all the versions, so this covers the library's rereading of the
// file and not the constructor. The expected clockskew goes from 99 to "none" and back to 99.
TEST_F(Contexts, DoesWithoutAFileThatBecomesMalformed) {
    const std::string sound = "[libdefaults]\n  clockskew = 99\n";
    // The line added to the second version lacks its "=". That makes the whole file count as
    // empty, so even the valid clockskew above it is gone.
    const std::pair<std::string, std::string> versions[] = {
        {sound, "99"}, {sound + "default_realm OTHER.TEST\n", "none"}, {sound, "99"}};
    writeFile(KRB5_CONF, sound);
    const KerberosContext context;
    const CapturedLog log;
    for (const auto& [text, clockSkew] : versions) {
        // The library looks for a new modification time, and does so once a second.
        do {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            writeFile(KRB5_CONF, text);
        } while (setting(context, "clockskew") != clockSkew);
        // Further reads of an unchanged file must give the same answer, and they must not log the
        // warning again.
        for (int i = 0; i < 3; ++i) EXPECT_EQ(setting(context, "clockskew"), clockSkew);
    }
    const std::string text = log.text(), warning = "counts as empty";
    EXPECT_NE(text.find(warning), text.npos);
    // The first and the last occurrence are at the same position, so the warning was logged
    // exactly once.
    EXPECT_EQ(text.find(warning), text.rfind(warning)) << text;
}

TEST_F(Contexts, FollowsTheAgentConfiguration) {
    // The file sets values that differ from the expected ones, such as 7 against 1, 1465 and 800.
    // A match then shows that the agent configuration overrides krb5.conf, while clockskew, which
    // no property here touches, keeps its 99.
    writeFile(KRB5_CONF,
              "[libdefaults]\n  udp_preference_limit = 7\n  allow_weak_crypto = false\n"
              "  clockskew = 99\n");
    const struct {
        const char *key, *value, *name, *expected;
    } cases[] = {
        {"krb5.forcetcp", "true", "udp_preference_limit", "1"},
        {"krb5.forcetcp", "FALSE", "udp_preference_limit", "1465"},
        {"krb5.udp.preference.limit", "800", "udp_preference_limit", "800"},
        {"quorad.krb5.allow_weak_crypto", "maybe", "allow_weak_crypto", "true"},
        {"quorad.krb5.allow_weak_crypto", "No", "allow_weak_crypto", "false"},
        {"krb5.forcetcp", "true", "clockskew", "99"},
    };
    for (const auto& c : cases) {
        // Properties add up from case to case. The limit of 800, for example, is tested while
        // `krb5.forcetcp` is still "FALSE" from the case before.
        Props().setProperty(c.key, c.value);
        const KerberosContext context;
        EXPECT_EQ(setting(context, c.name), c.expected) << c.key << " " << c.value;
        EXPECT_EQ(setting(context.clone(), c.name), c.expected) << c.key << " " << c.value;
    }
}

TEST_F(Contexts, KnowsOurOwnCacheDaemon) {
    // The socket path is filled in whether or not the file has a [libdefaults] section, but a path
    // given in krb5.conf wins.
    for (const char* conf : {"", "[libdefaults]\n  clockskew = 99\n"}) {
        writeFile(KRB5_CONF, conf);
        EXPECT_EQ(setting(KerberosContext(), "kcm_socket"), "/var/run/.velmora-kcm-socket");
    }
    writeFile(KRB5_CONF, "[libdefaults]\n  kcm_socket = /run/kcm\n");
    EXPECT_EQ(setting(KerberosContext(), "kcm_socket"), "/run/kcm");
}

TEST_F(Contexts, ClonesWhatWasSet) {
    KerberosContext context;
    // This realm is set in the library's context and stands in no file, so a clone that only read
    // the configuration again would miss it.
    krb5_set_default_realm(context, "THIRD.TEST");
    context.setGicCallback([](KerberosContext&, KerberosCreds&, krb5_principal) { return 42; });
    KerberosContext copy = context.clone();
    EXPECT_EQ(realmOf(copy), "ann@THIRD.TEST");
    KerberosCreds creds(copy);
    // The callback ignores its arguments, so a null client will do. The 42 can only come from the
    // lambda set on the original context.
    EXPECT_EQ(copy.gicCallback()(copy, creds, nullptr), 42);
}

TEST_F(Contexts, MakesErrorsReadable) {
    EXPECT_EQ(KerbMessage(KRB5_KDC_UNREACH, "get creds"),
              "get creds: Cannot contact any KDC for requested realm");
    EXPECT_EQ(KerbMessage(KRB5_CONFIG_BADFORMAT, "init context"),
              "init context: Improper format of Kerberos configuration file");
    try {
        checkKerberos(KRB5_CC_NOTFOUND, "resolve cache");
        FAIL();
    } catch (const KerberosException& e) {
        // The exception joins its parts with ":" alone, whereas `KerbMessage` puts a space after
        // the colon.
        EXPECT_STREQ(e.what(), "resolve cache:Matching credential not found");
        EXPECT_EQ(e.rc(), KRB5_CC_NOTFOUND);
    }
}

TEST_F(Contexts, RegisterTheK5loginModuleBeforeThoseOfKrb5Conf) {
    writeFile(KRB5_CONF, "[plugins]\n localauth = {\n  module = other:/none.so\n }\n");
    const KerberosContext context;
    profile_t profile = nullptr;
    ASSERT_EQ(krb5_get_profile(context, &profile), 0);
    // The path to the relation ends with a null pointer, and so does the list of values returned
    // for it.
    const char* const relation[] = {"plugins", "localauth", "module", nullptr};
    char** modules = nullptr;
    ASSERT_EQ(profile_get_values(profile, relation, &modules), 0);
    // The order is the point here: our module has to come before the one that krb5.conf names.
    EXPECT_STREQ(modules[0], "vxq_k5login:localauth/vxq_k5login.so");
    EXPECT_STREQ(modules[1], "other:/none.so");
    profile_free_list(modules);
    profile_release(profile);
    // The library's own rules hold while the module isn't installed.
    EXPECT_TRUE(krb5_kuserok(context, parsePrincipal(context, "root"), "root"));
}

}  // namespace
}  // namespace zorv
