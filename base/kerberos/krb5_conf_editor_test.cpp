/*
 * Edits whole files and single sections of krb5.conf and compares the text that comes out. A
 * fixture builds one editor with a few names and servers. Its helper sends one section through the
 * editor and also checks that the library can read the result and that a second pass changes
 * nothing. Settings come from a configuration file shared by the whole process, so a test has to
 * write that file before the edit that should follow it. The cases on custom lines use no editor
 * and work on a fixed text.
 */
#include "base/kerberos/krb5_conf_editor.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/kerberos/krb5_conf_custom.h"

namespace zorv {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Writes real files below /etc, so the tests need the rights for that and a system whose
// configuration may be overwritten.
class EditingKrb5Conf : public testing::Test {
protected:
    EditingKrb5Conf() {
        // The file outlives a test, so each one starts by clearing what the last one set.
        configure("");
        editor.setDomainRealm("corp.test", "corp.test");
        // The capitals must not survive: the expected blocks below have dc1.corp.test, and the
        // realm as CORP.TEST.
        editor.addServer("corp.test", "DC1.corp.test");
        editor.addServer("corp.test", "dc2.corp.test");
        // This realm gets an extra server and no regular one. So its host is expected in
        // [domain_realm], but a block in [realms] only where the text already has one.
        editor.addExtraServer("other.test", "dc9.other.test");
    }

    // Replaces the whole file, so a setting of an earlier call is gone unless it is repeated.
    static void configure(const std::string& text) {
        std::filesystem::create_directories("/etc/velmorix");
        writeFile("/etc/velmorix/velmorix.conf", text);
        Props(true);
    }

    // One section of the edited text. The library must be able to read that, and another run must
    // leave it alone.
    std::string edit(const std::string& section, const std::string& lines) {
        // The section stands first in the text, so its contents start right behind the header.
        const std::string header = "[" + section + "]\n";
        const std::string text = editor.edit(header + lines);
        EXPECT_FALSE(isMalformedKrb5Conf(text)) << text;
        // If a second run still found something to change, lines could pile up with each update.
        EXPECT_EQ(editor.edit(text), text);
        EXPECT_TRUE(text.starts_with(header)) << text;
        // Cuts at the next header and keeps the line feed before it. With "[realms]\n" (9
        // characters) and the next header at 40, find() gives 39 and the length is 39 + 1 - 9 =
        // 31. If no section follows, npos + 1 wraps to 0 and the length becomes huge, so substr()
        // returns all the rest.
        return text.substr(header.size(), text.find("\n[") + 1 - header.size());
    }

    // Built before the constructor's body runs configure(), and not rebuilt when a test configures
    // again. The cases therefore rely on edit() following the settings of the moment.
    Krb5ConfEditor editor{"corp.test"};
};

// Four lines for each server, in the order of the addServer() calls: port 88 for tickets, 464 for
// changing passwords.
constexpr const char* KDCS =
    " kdc = dc1.corp.test:88\n"
    " master_kdc = dc1.corp.test:88\n"
    " kpasswd = dc1.corp.test:464\n"
    " kpasswd_server = dc1.corp.test:464\n"
    " kdc = dc2.corp.test:88\n"
    " master_kdc = dc2.corp.test:88\n"
    " kpasswd = dc2.corp.test:464\n"
    " kpasswd_server = dc2.corp.test:464\n";
// The block as it looks when the editor creates it: no indentation for the name and the brace, one
// blank before each relation.
const std::string OWN_REALM = std::string("CORP.TEST = {\n") + KDCS + "}\n";

// Fixes the order of the sections and of the defaults. The hosts of the servers are mapped to
// their realms although setDomainRealm() was called for corp.test alone, and they come out sorted.
// OTHER.TEST has no block, as it has just an extra server.
TEST_F(EditingKrb5Conf, FillsAnEmptyFile) {
    const std::string text = editor.edit("");
    EXPECT_EQ(text,
              "[libdefaults]\n"
              " default_realm = CORP.TEST\n"
              " default_tgs_enctypes = aes256-cts aes128-cts arcfour-hmac-md5 des-cbc-md5 "
              "des-cbc-crc\n"
              " default_tkt_enctypes = aes256-cts aes128-cts arcfour-hmac-md5 des-cbc-md5 "
              "des-cbc-crc\n"
              " permitted_enctypes = aes256-cts aes128-cts arcfour-hmac-md5 des-cbc-md5 "
              "des-cbc-crc\n"
              " dns_lookup_realm = true\n"
              " dns_lookup_kdc = true\n"
              " passwd_check_s_address = false\n"
              " noaddresses = true\n"
              " udp_preference_limit = 1\n"
              " ccache_type = 3\n"
              " kdc_timesync = 0\n"
              " allow_weak_crypto = true\n"
              "[domain_realm]\n"
              " corp.test = CORP.TEST\n"
              " dc1.corp.test = CORP.TEST\n"
              " dc2.corp.test = CORP.TEST\n"
              " dc9.other.test = OTHER.TEST\n"
              "[realms]\n" +
                  OWN_REALM +
                  "[plugins]\n"
                  "ccselect = {\n"
                  " disable = k5identity\n"
                  " disable = realm\n"
                  "}\n");
    EXPECT_EQ(editor.edit(text), text);
    EXPECT_FALSE(isMalformedKrb5Conf(text));
}

// In the editor's own realm everything but comments gives way to the server list, including the
// nested block. A brace ends a block only as the first character of a line, so neither the comment
// nor the rule ending in "}" does. With extra servers, the old line for DC9 goes because it names
// the same host as dc9, while dc8 stays behind the new lines. New realms and hosts go in front of
// what is there, but disabled plug-ins go to the end of their block.
TEST_F(EditingKrb5Conf, KeepsForeignLinesAndNestedBlocks) {
    const struct {
        const char *what, *section;
        // Both are the section's lines without its header, which the helper adds and cuts off
        // again.
        std::string before, after;
    } cases[] = {
        {"nested blocks and braces in values and comments", "realms",
         "  CORP.TEST = {\n"
         "    # } comment\n"
         "    kdc = old.corp.test\n"
         "    auth_to_local_names = {\n"
         "      ann = root\n"
         "    }\n"
         "    auth_to_local = RULE:[1:$1]}\n"
         "    admin_server = old.corp.test\n"
         "    }\n"
         "  THIRD.TEST =\n"
         "  {\n"
         "    kdc = third.test\n"
         "  }\n",
         "  CORP.TEST = {\n"
         "    # } comment\n" +
             std::string(KDCS) +
             "    }\n"
             "  THIRD.TEST =\n"
             "  {\n"
             "    kdc = third.test\n"
             "  }\n"},
        {"a realm with extra servers", "realms",
         "OTHER.TEST = {\n"
         "  # ours\n"
         "  kdc = DC9.other.test\n"
         "  kdc = dc8.other.test:88\n"
         "}\n",
         OWN_REALM + "OTHER.TEST = {\n"
                     " kdc = dc9.other.test:88\n"
                     " master_kdc = dc9.other.test:88\n"
                     " kpasswd = dc9.other.test:464\n"
                     " kpasswd_server = dc9.other.test:464\n"
                     "  # ours\n"
                     "  kdc = dc8.other.test:88\n"
                     "}\n"},
        {"a block without end", "realms", "THIRD.TEST = {\n kdc = third.test\n",
         OWN_REALM + "THIRD.TEST = {\n kdc = third.test\n}\n"},
        {"names of hosts", "domain_realm",
         "\n"
         "  Corp.test = OTHER\n"
         "  corp.test=OLD.TEST\n"
         "; comment\n"
         "  .third.test = THIRD.TEST\n",
         " dc1.corp.test = CORP.TEST\n"
         " dc2.corp.test = CORP.TEST\n"
         " dc9.other.test = OTHER.TEST\n"
         "\n"
         "  Corp.test = OTHER\n"
         "  corp.test=CORP.TEST\n"
         "; comment\n"
         "  .third.test = THIRD.TEST\n"},
        {"other plug-ins", "plugins",
         "  ccselect = {\n"
         "    disable = realm\n"
         "    module = sites:/usr/lib/sites.so\n"
         "  }\n"
         "  localauth = {\n"
         "    disable = realm\n"
         "  }\n",
         "  ccselect = {\n"
         "    module = sites:/usr/lib/sites.so\n"
         " disable = k5identity\n"
         " disable = realm\n"
         "  }\n"
         "  localauth = {\n"
         "    disable = realm\n"
         "  }\n"},
    };
    // All rows share this one line, so the description is what tells which of them failed.
    for (const auto& c : cases) EXPECT_EQ(edit(c.section, c.before), c.after) << c.what;
}

// A relation that exists is changed in place with its spacing kept; a missing one is added with
// one blank in front. Encryption types are merged by default: "rc4-hmac,aes128-cts" with
// "aes256-cts aes128-cts" configured gains just aes256-cts. With the strict setting the configured
// list replaces the old one.
TEST_F(EditingKrb5Conf, SetsTheLibrarysDefaults) {
    // A new folder gets the rights that the umask leaves. The row with the usable check counts on
    // other users having no right to write here.
    std::filesystem::create_directories("/tmp/caches");
    const struct {
        // Without an `after`, the line in `before` has to disappear.
        const char *configuration, *before, *after;
    } cases[] = {
        {"", "default_realm = OLD.TEST", "default_realm = CORP.TEST"},
        {"", "  default_realm\t=  CORP.TEST  ", "  default_realm\t=  CORP.TEST  "},
        {"quorad.krb5.conf.domain_realm: MIT.TEST", "default_realm=X", "default_realm=MIT.TEST"},
        {"quorad.krb5.conf.domain_realm: MIT.TEST", "", " default_realm = MIT.TEST"},
        // The library knows no such name.
        {"", "Default_Realm = OLD.TEST", " default_realm = CORP.TEST"},
        {"", "rdns = false", "rdns = false"},
        {"quorad.krb5.tkt.encryption.types: aes256-cts aes128-cts",
         "default_tkt_enctypes = rc4-hmac,aes128-cts",
         "default_tkt_enctypes = rc4-hmac,aes128-cts aes256-cts"},
        {"quorad.krb5.tkt.encryption.types: aes256-cts\n"
         "quorad.krb5.tkt.encryption.types.strict: yes",
         "default_tkt_enctypes = rc4-hmac", "default_tkt_enctypes = aes256-cts"},
        {"krb5.forcetcp: false", "udp_preference_limit = 5", "udp_preference_limit = 1465"},
        {"", "use_tcp_only = true", nullptr},
        {"", "default_ccache_name = KEYRING:persistent:%{uid}", nullptr},
        {"krb5.cache.type: KCM", "default_ccache_name = X", "default_ccache_name = KCM:%{uid}"},
        {"quorad.krb5.ccache.dir: /tmp/caches", "default_ccache_name = X",
         "default_ccache_name = FILE:/tmp/caches/krb5cc_%{uid}"},
        // Users couldn't write there.
        {"quorad.krb5.ccache.dir: /tmp/caches\n"
         "quorad.krb5.ccache.dir.secure.usable.check: true",
         "default_ccache_name = X", nullptr},
        {"krb5.conf.kcm.socket.path: /run/kcm", "", " kcm_socket = \"/run/kcm\""},
        {"quorad.krb5.extra_addresses: 10.1.2.3 10.1.2.4", "",
         " extra_addresses = 10.1.2.3,10.1.2.4"},
        {"", "extra_addresses = 10.1.2.3", "extra_addresses = 10.1.2.3"},
        {"quorad.krb5.use.addresses: true", "noaddresses = true", "noaddresses = false"},
    };
    for (const auto& c : cases) {
        configure(c.configuration);
        // The added line feed lets the first line be found like the others. As the search includes
        // the line feeds on both sides, it matches whole lines, and a wrong indentation fails.
        const std::string section = "\n" + edit("libdefaults", c.before + std::string("\n"));
        if (c.after)
            EXPECT_THAT(section, HasSubstr("\n" + std::string(c.after) + "\n"));
        else
            EXPECT_THAT(section, Not(HasSubstr(c.before)));
    }
}

TEST_F(EditingKrb5Conf, FollowsTheConfigurationElsewhere) {
    // One call for all three settings, since a second would wipe out the first.
    configure(
        "quorad.krb5.conf.domain_realm.strict: true\n"
        "quorad.krb5.conf.realm.admin_server: true\n"
        "krb5.conf.plugins.ccselect.disable: false\n");
    // Strict mapping drops old.corp.test, which points to the editor's own realm without being one
    // of its names. Kept lines follow the added ones, so it would show up right before old.test.
    EXPECT_THAT(edit("domain_realm", "old.corp.test = CORP.TEST\nold.test = OLD.TEST\n"),
                EndsWith(" dc9.other.test = OTHER.TEST\nold.test = OLD.TEST\n"));
    EXPECT_THAT(edit("realms", ""), HasSubstr(" admin_server = dc1.corp.test:749\n"));
    // With disabling turned off, a line that disables a module is taken out of an existing block,
    // and the emptied block stays. The next check shows that no section is created for it.
    EXPECT_EQ(edit("plugins", "ccselect = {\n disable = realm\n}\n"), "ccselect = {\n}\n");
    EXPECT_THAT(editor.edit(""), Not(HasSubstr("[plugins]")));
}

// They come from DNS and from the directory.
TEST_F(EditingKrb5Conf, RefusesNamesThatAreNone) {
    // Comes from the same editor, so a difference later can only stem from the calls in the loop.
    const std::string before = editor.edit("");
    // Nothing at all, a blank, a line feed, the start and the end of a block, a comment sign and a
    // letter outside ASCII.
    for (const std::string name : {"", "a b", "a\n[plugins]", "a = {", "a}", "#a", "\xc3\xa4"}) {
        // Each call has one bad argument and one good one, so both positions are tested on their
        // own. The good ones are chosen so that an accepted call would add a line, such as
        // x.corp.test.
        editor.setDomainRealm(name, "corp.test");
        editor.setDomainRealm("x.corp.test", name);
        editor.addServer("corp.test", name);
        editor.addServer(name, "dc1.corp.test");
        editor.addExtraServer("other.test", name);
    }
    EXPECT_EQ(editor.edit(""), before);
}

// Before the first line that starts with "[", even an indented header is skipped. After it, an
// indented header does open a section, so the second [realms] is the one to be filled. Names of
// sections depend on case: [Libdefaults] stays as it is and [libdefaults] is added at the end.
TEST_F(EditingKrb5Conf, FindsSectionsAsTheLibraryDoes) {
    const std::string text = editor.edit(
        "default_realm = X\n"
        "  [realms]\n"
        "[logging]\n"
        " default = SYSLOG\n"
        "  [realms]\n"
        "THIRD.TEST = {\n"
        "}\n"
        "[Libdefaults]\n");
    EXPECT_THAT(text, StartsWith("default_realm = X\n"
                                 "  [realms]\n"
                                 "[logging]\n"
                                 " default = SYSLOG\n"
                                 "  [realms]\n" +
                                 OWN_REALM +
                                 "THIRD.TEST = {\n"
                                 "}\n"
                                 "[Libdefaults]\n"
                                 "[libdefaults]\n"
                                 " default_realm = CORP.TEST\n"));
    EXPECT_EQ(editor.edit(text), text);
    EXPECT_FALSE(isMalformedKrb5Conf(text));
}

// Custom lines only add to the standard sections: "default_realm = X" and "kdc = x" are dropped
// because those names exist at that place, while both KDCs of a new realm are taken. In [logging]
// the custom lines replace the old ones. A new [login] is appended, but [unknown] is not.
TEST(CustomKrb5Conf, AddsWhatIsMissing) {
    const std::string conf =
        "[libdefaults]\n"
        " default_realm = CORP.TEST\n"
        "[domain_realm]\n"
        "[realms]\n"
        "  CORP.TEST = {\n"
        "    kdc = dc1.corp.test:88\n"
        "    auth_to_local_names = {\n"
        "    }\n"
        "  }\n"
        "[logging]\n"
        " default = SYSLOG\n"
        "[capaths]\n"
        " x = y\n";
    const struct {
        const char* what;
        std::vector<std::string> custom;
        // Not whole texts: `before` is a piece of `conf`, and `after` is what its first occurrence
        // turns into.
        std::string before, after;
    } cases[] = {
        {"a relation",
         {"[libdefaults]", "default_realm = X", "nonsense", "rdns = false"},
         "[domain_realm]\n",
         " rdns = false\n[domain_realm]\n"},
        {"a realm",
         {"[realms]", "NEW.TEST = {", "kdc = a", "kdc = b", "}"},
         "[logging]\n",
         "NEW.TEST = {\n kdc = a\n kdc = b\n}\n[logging]\n"},
        {"a relation in a nested block",
         {"[realms]", "CORP.TEST = {", "kdc = x", "auth_to_local_names = {", "ann = root", "}",
          "}"},
         "    }\n",
         " ann = root\n    }\n"},
        {"a foreign section",
         {"[logging]", "kdc = FILE:/x"},
         " default = SYSLOG\n",
         "kdc = FILE:/x\n"},
        {"a new section",
         {"[login]", "a = b", "[unknown]", "c = d"},
         " x = y\n",
         " x = y\n[login]\na = b\n"},
    };
    for (const auto& c : cases) {
        std::string expected = conf;
        expected.replace(conf.find(c.before), c.before.size(), c.after);
        EXPECT_EQ(updateKrb5ConfCustom(conf, c.custom), expected) << c.what;
        // What an earlier run has added must be recognised and not be added twice.
        EXPECT_EQ(updateKrb5ConfCustom(expected, c.custom), expected) << c.what;
        EXPECT_FALSE(isMalformedKrb5Conf(expected)) << c.what;
    }
}

TEST_F(EditingKrb5Conf, WritesEverythingInItsPlace) {
    configure("quorad.krb5.extra_addresses: 10.0.0.1 10.0.0.2\n");
    // This editor knows no servers, and the header of [realms] is still expected. The addresses
    // have to follow noaddresses directly.
    EXPECT_THAT(
        Krb5ConfEditor("corp.test").edit(""),
        testing::AllOf(HasSubstr("noaddresses = true\n extra_addresses = 10.0.0.1,10.0.0.2\n"),
                       HasSubstr("[realms]\n")));
}

}  // namespace
}  // namespace zorv
