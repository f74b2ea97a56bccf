#include <gmock/gmock.h>
#include <ldap.h>

#include <filesystem>
#include <future>

#include "base/binding/ad_binding.h"
#include "base/binding/canonical_names.h"
#include "base/binding/ldap_url.h"
#include "base/binding/machine_binding.h"
#include "base/binding/startup.h"
#include "base/binding/test_live_controller.h"
#include "base/binding/test_relay.h"
#include "base/foundation/files.h"
#include "base/foundation/log_config.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/keytab_writer.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/machine_credentials.h"
#include "base/kerberos/test_domain.h"
#include "base/kerberos/user_ccache.h"
#include "base/locate/dc_info.h"
#include "base/locate/network_state.h"
#include "base/locate/slots.h"
#include "base/locate/startup.h"
#include "base/system/security_descriptor.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr const char* DC1 = "dc1.corp.test";
const ADTarget CORP{.domain = "corp.test"};
const std::string ROOT = "DC=corp,DC=test";
const std::string PEOPLE = "OU=People," + ROOT;

Shredder password() { return Shredder(getenv("DOMAIN_PASSWORD")); }

using BindingPtr = std::shared_ptr<ADBinding>;
BindingPtr administrator(const ADTarget& target = CORP) {
    return std::make_shared<ADBinding>(target, "Administrator", password());
}

// A cache file with the administrator's ticket.
std::string administratorsCache() {
    KerberosContext context;
    const Logon logon = getCredentialsForPrincipal(context, "Administrator@CORP.TEST", password());
    const std::string name = "FILE:/tmp/administrator";
    storeUserCredentials(context, name, {0, 0, "root"}, *logon.creds);
    return name;
}

class BindingInDomain : public testing::Test {
protected:
    static void SetUpTestSuite() {
        startLocating();
        saveSetting("domain", "corp.test", SettingAccess::open);
        saveSetting("host", "host1.corp.test", SettingAccess::open);
        inDirectory(R"END(
sam.newcomputer("host1")
sam.enable_account("(sAMAccountName=host1$)")
sam.setpassword("(sAMAccountName=host1$)", "Machine.password", force_change_at_next_login=False))END");
        const KerberosContext context;
        const KerberosPrincipal host = snameToPrincipal(context);
        writeKrb5Keytab(context, "Machine.password",
                        {.principal = host, .computerName = "host1$", .kvno = 2});
    }
};

// The ways to log on, the levels of protection and the controller's policy, with messages that
// arrive in all kinds of pieces.
TEST_F(BindingInDomain, LogsOnInEveryWayAtEveryLevel) {
    Relay relay("10.77.0.1");

    const std::string cache = administratorsCache();
    const struct {
        const char* name;
        std::function<BindingPtr()> make;
    } logons[] = {
        {"password", [] { return administrator(); }},
        {"cache", [&] { return std::make_shared<ADBinding>(CORP, cache); }},
        {"keytab", [] { return std::make_shared<ADBinding>(CORP, bindWithMachineCredentials()); }},
    };
    const struct {
        const char* name;
        bool isPacked, isSealed;
    } levels[] = {{"disabled", false, false},
                  {"signonly", true, false},
                  {"allowed", true, true},
                  {"required", true, true}};
    size_t pieceSize = 1;
    for (const bool isStrict : {true, false}) {
        if (!isStrict) LiveController("DC1").set("ldap server require strong auth = no");
        for (const auto& level : levels) {
            for (const auto& logon : logons) {
                SCOPED_TRACE(std::string(level.name) + " by " + logon.name +
                             (isStrict ? ", strict" : ""));
                Props().setProperty("quorad.ldap.packet.encrypt", "allowed");
                const BindingPtr binding = logon.make();
                Props().setProperty("quorad.ldap.packet.encrypt", level.name);
                relay.split(pieceSize = pieceSize * 7 % 5003);
                try {
                    binding->connect(DC1, "", Failover::no);
                    EXPECT_TRUE(level.isPacked || !isStrict);
                } catch (const LDAPException& e) {
                    EXPECT_EQ(e.rc(), LDAP_STRONG_AUTH_REQUIRED) << e.what();
                    EXPECT_TRUE(!level.isPacked && isStrict) << e.what();
                    continue;
                }
                EXPECT_EQ(binding->getPeerAddress(), "10.77.0.1:389");
                relay.takeTraffic();
                EXPECT_EQ(binding->search({.filter = "(cn=user001*)", .base = PEOPLE}).size(), 10u);
                const std::string traffic = relay.takeTraffic();
                EXPECT_EQ(traffic.starts_with('\0'), level.isPacked);
                EXPECT_EQ(traffic.find("user0011@corp.test") == traffic.npos, level.isSealed);
            }
        }
    }
    Props().deleteProperty("quorad.ldap.packet.encrypt");
}

// Whoever is on the path needs no key to send a packet twice or to leave one out.
TEST_F(BindingInDomain, TakesNoPacketOutOfItsTurn) {
    Relay relay("10.77.0.1");
    const struct {
        const char* name;
        int copiesOfSecondPacket;
    } faults[] = {{"repeated", 2}, {"dropped", 0}};
    for (const char* level : {"signonly", "required"}) {
        for (const auto& fault : faults) {
            SCOPED_TRACE(std::string(level) + ", " + fault.name);
            Props().setProperty("quorad.ldap.packet.encrypt", level);
            const BindingPtr binding = administrator();
            binding->connect(DC1, "", Failover::no);
            int count = 0;
            relay.rewriteMessages([&](const std::string& packet) {
                const int copies = ++count == 2 ? fault.copiesOfSecondPacket : 1;
                return copies == 2 ? packet + packet : copies == 1 ? packet : "";
            });
            try {
                binding->LDAPBinding::search({.filter = "(cn=user0*)", .base = PEOPLE});
                ADD_FAILURE() << "the search has succeeded";
            } catch (const LDAPException& e) {
                EXPECT_THAT(e.what(), HasSubstr("GSSAPI Error"));
            }
            EXPECT_FALSE(binding->isConnected());
            relay.rewriteMessages({});
        }
    }
    Props().deleteProperty("quorad.ldap.packet.encrypt");
}

TEST_F(BindingInDomain, ReadsAndWrites) {
    const BindingPtr binding = administrator();
    EXPECT_EQ(binding->getDomainFunctionality(), -1);
    const ADObject folder("OU=Folder," + ROOT);
    folder["objectClass"] = "organizationalUnit";
    binding->add(folder);
    EXPECT_EQ(binding->getServer(), DC1);
    EXPECT_GE(binding->getDomainFunctionality(), 3);
    EXPECT_FALSE(binding->isWin2000DomainLevel() || binding->isNTMixedDomain());
    EXPECT_NEAR(binding->getConnectTime(), wallSeconds(), 10);

    const ADObject contact("CN=Ann,OU=Folder," + ROOT);
    contact["objectClass"] = "contact";
    binding->add(contact);
    contact["mail"] = "ann@corp.test";
    binding->update(contact, Modification::replaceOrRemove);
    binding->rename(contact, "Bea");
    binding->move(ADObject("CN=Bea,OU=Folder," + ROOT), PEOPLE);
    EXPECT_EQ(binding->children(folder, {}).size(), 0u);
    const ADObject bea = binding->fetch({.dn = "CN=Bea," + PEOPLE});
    EXPECT_EQ(bea.getString("mail"), "ann@corp.test");
    EXPECT_EQ(bea.dn(), "CN=Bea," + PEOPLE);
    EXPECT_FALSE(bea.guid().isNull());

    // Which parts of the descriptor come is remembered over connections.
    const auto partsRead = [&] {
        const ADObject read =
            binding->fetch({.dn = bea.dn(), .attributes = {"nTSecurityDescriptor"}});
        const auto descriptor = SecurityDescriptor::parse(read.getString("nTSecurityDescriptor"));
        return std::pair(!descriptor.getOwner().empty(), descriptor.getDacl().has_value());
    };
    EXPECT_EQ(partsRead(), std::pair(false, true));
    binding->makeSDFlagsControl(SD_OWNER);
    EXPECT_EQ(partsRead(), std::pair(true, false));
    binding->disconnect();
    EXPECT_EQ(binding->getPeerAddress(), "");
    EXPECT_EQ(partsRead(), std::pair(true, false));
    binding->remove(bea, TreeDelete::no);

    // A controller that says so takes no changes.
    DCInfo readOnly = *getDCInfo(DC1, Sniff::never);
    readOnly.flags &= ~DS_WRITABLE;
    networkState().UpdateDCInfo(std::make_shared<DCInfo>(readOnly));
    EXPECT_THROW(binding->remove(folder, TreeDelete::yes), LDAPException);
    EXPECT_EQ(binding->fetch({.dn = folder.dn()}).getString("ou"), "Folder");
    networkState().flush();
    binding->remove(folder, TreeDelete::yes);

    ADObject members("CN=Users,CN=Builtin," + ROOT);
    binding->getAttributeValues(members, "member", ExtendedDN::strip);
    EXPECT_GE(members["member"].size(), 1u);

    ADBinding catalog(*binding, true);
    EXPECT_EQ(catalog.getDomain(), "CORP.TEST");
    EXPECT_EQ(catalog.search({.filter = "(cn=user0001)"}).size(), 1u);
    EXPECT_EQ(catalog.getPort(), 3268);
}

TEST_F(BindingInDomain, TellsWhyItCannotLogOn) {
    const std::string log = "/tmp/binding.log";
    ReconfigureLevels({{"logger.destination", log}, {"logger.file.flush.frequency", "1"}});
    const ADTarget atDC1{.domain = "corp.test", .server = DC1};
    const struct {
        const char* name;
        std::function<void()> logOn;
        int code;
        const char* text;
        const char* event;
    } cases[] = {
        {"password", [&] { ADBinding(atDC1, "Administrator", Shredder("wrong")).connect(); }, 1030,
         "bad password", "2701"},
        {"user", [&] { ADBinding(atDC1, "nobody", password()).connect(); }, 1001, "unknown user",
         "2701"},
        {"zero byte",
         [&] {
             Shredder longer = password();
             longer.append({"\0more", 5});
             ADBinding(atDC1, "Administrator", longer).connect();
         },
         1030, "bad password", "2701"},
        {"realm", [&] { ADBinding(atDC1, "ann@crop.test", password()).connect(); },
         LDAP_CONNECT_ERROR, "Cannot resolve network address for KDC", "2701"},
        {"link to root's cache",
         [&] {
             std::filesystem::create_symlink(administratorsCache().substr(5), "/tmp/krb5cc_1000");
             ADBinding(atDC1, "FILE:/tmp/krb5cc_1000").connect();
         },
         KRB5_FCC_NOFILE, "No credentials cache found", ""},
        {"cache", [&] { ADBinding(atDC1, "FILE:/tmp/none").connect(); }, KRB5_FCC_NOFILE,
         "No credentials cache found", ""},
        {"wrong domain",
         [&] {
             ADBinding({.domain = "other.test"}, "ann", password()).connect(DC1, "", Failover::no);
         },
         0, "Expected OTHER.TEST, connected to CORP.TEST", ""},
        {"no domain", [&] { ADBinding({.domain = "none.corp.test"}, "ann", password()).connect(); },
         LDAP_CONNECT_ERROR,
         "Cannot resolve LDAP service providers for 'NONE.CORP.TEST'. Check DNS.", ""},
        {"any domain",
         [&] {
             ADBinding({.domain = "$", .server = DC1}, "Administrator@corp.test", password())
                 .connect();
         },
         0, "", "2700"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        writeFile(log, "");
        int code = 0;
        std::string text;
        try {
            c.logOn();
        } catch (const ZORVException& e) {
            code = e.rc();
            text = e.what();
        }
        EXPECT_EQ(code, c.code) << text;
        EXPECT_THAT(text, HasSubstr(c.text));
        EXPECT_THAT(readFile(log), HasSubstr(c.event));
    }
    // None of this was the controller's fault.
    EXPECT_EQ(networkState().getDCStat(DC1).failures, 0u);
}

TEST_F(BindingInDomain, LogsOnAsTheComputer) {
    saveSetting("preferred.enctype", "rot13", SettingAccess::open);
    std::filesystem::remove("/etc/krb5.ccache");
    const std::string cache = bindWithMachineCredentials();
    EXPECT_EQ(cache, "FILE:/etc/krb5.ccache");
    EXPECT_EQ(loadSetting("preferred.enctype"), "aes256-cts-hmac-sha1-96");
    KerberosContext context;
    EXPECT_EQ(GetUPN(context, cache), "host1$@CORP.TEST");
    const time_t start = wallSeconds();
    EXPECT_NEAR(
        getMachineCredsToCCache(context, cache, snameToPrincipal(context), std::chrono::hours(2)),
        start + 3600, 60);

    // Without a ticket-granting ticket it takes the keytab again.
    KerberosPrincipal host = snameToPrincipal(context);
    krb5_cc_initialize(context, resolveCCache(context, cache), host);
    ADBinding binding(CORP, cache);
    EXPECT_THROW(binding.connect(), KerberosException);
    binding.setGicCallback(gic_with_keytab_callback);
    EXPECT_EQ(binding.search({.filter = "(sAMAccountName=host1$)"}).size(), 1u);

    // A replication conflict has renamed a second catalog's server entry, which bindings hide.
    inDirectory(R"END(
import ldb
server = "CN=DC7\\0ACNF:1," + str(ldb.Dn(sam, sam.get_serverName()).parent())
sam.add({"dn": server, "objectClass": "server", "dNSHostName": "dc7.corp.test"}, ["relax:0"])
sam.add({"dn": "CN=NTDS Settings," + server, "objectClass": "nTDSDSA", "options": "1"}, ["relax:0"]))END");
    startBinding();
    EXPECT_THAT(catalogsFromConfigurationSlot()("corp.test", ""), ElementsAre(DC1));
    EXPECT_THROW(catalogsFromConfigurationSlot()("none.test", ""), ZORVException);
}

TEST_F(BindingInDomain, LogsOnWhateverKrb5ConfSays) {
    const std::string usual = readFile("/etc/krb5.conf");
    for (const char* text :
         {"[libdefaults]\n default_tgs_enctypes = rc4-hmac\n", "[realms]\n }\n"}) {
        writeFile("/etc/krb5.conf", text);
        EXPECT_NO_THROW(administrator()->connect()) << text;
    }
    writeFile("/etc/krb5.more", "[broken\n");
    writeFile("/etc/krb5.conf", "include /etc/krb5.more\n" + usual);
    startBinding();
    EXPECT_NO_THROW(administrator()->connect());
    unsetenv("KRB5_CONFIG");
    writeFile("/etc/krb5.conf", usual);
}

TEST_F(BindingInDomain, LogsOnHoweverNamesAreSpelt) {
    KerberosContext context;
    EXPECT_EQ(getCredentialsForPrincipal(context, "Administrator@corp.test", password()).code, 0);

    const KerberosPrincipal account = parsePrincipal(context, "HOST1$@corp.test");
    writeKrb5Keytab(context, "Machine.password",
                    {.principal = account,
                     .computerName = "HOST1$",
                     .kvno = 2,
                     .keytabFile = "/tmp/upper.keytab"});
    Props().loadText("quorad.krb5.keytab: /tmp/upper.keytab\n");
    EXPECT_NO_THROW(getMachineCreds(context, snameToPrincipal(context), std::chrono::hours(1)));
    Props().deleteProperty("quorad.krb5.keytab");
}

TEST_F(BindingInDomain, BlamesNobodyForASlowSearchAndKeepsNobodyWaiting) {
    Relay relay("10.77.0.1");
    const BindingPtr binding = administrator();
    binding->connect();
    binding->setSearchTimeout(std::chrono::seconds(2));
    relay.cutAfter(0);
    relay.takeTraffic();
    auto search = std::async(std::launch::async, [&] { binding->search({.filter = "(cn=x)"}); });
    while (relay.takeTraffic().empty()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    const ADBinding catalog(*binding, true);
    EXPECT_NE(binding->getPeerAddress(), "") << "it has waited for the search to give up";
    EXPECT_THROW(search.get(), LDAPException);
    EXPECT_EQ(networkState().getDCStat(DC1).failures, 0u);
    relay.cutAfter(SIZE_MAX);
    EXPECT_NO_THROW(binding->fetch({}));

    EXPECT_FALSE(
        ADBinding({.domain = "corp.test", .server = "gone.corp.test"}, *binding).isWritable());
}

TEST_F(BindingInDomain, FindsObjectsByCanonicalName) {
    const BindingPtr binding = administrator();
    const ADObject slash("OU=a/b," + ROOT);
    slash["objectClass"] = "organizationalUnit";
    binding->add(slash);
    const std::string user = "CN=user0001," + PEOPLE;
    const struct {
        const char* name;
        std::string dn;
    } cases[] = {
        {"corp.test", ROOT},
        {"corp.test/", ROOT},
        {"Corp.Test/people/User0001", user},
        {"corp.test/People/user0001/", user},
        {"corp.test/user0001", ""},
        {"corp.test/Users/user0001", ""},
        {"corp.test/a\\/b", "OU=a/b," + ROOT},
        {"corp.test/bad\\escape", ""},
        {"none.test/People/user0001", ""},
        {"cn=user0001,ou=people", "CN=USER0001,OU=PEOPLE," + ROOT},
        {"cn=user0001,ou=people,dc=corp,dc=test", upper(user)},
        {"cn=nobody,ou=people", ""},
        {"dc=corp,dc=test", upper(ROOT)},
    };
    for (const auto& c : cases) EXPECT_EQ(dnFromName(c.name, *binding, ROOT), c.dn) << c.name;
    EXPECT_EQ(dnFromCanonical("corp.test/People/user0001", *binding, "person"), user);
    EXPECT_EQ(dnFromCanonical("corp.test/People/user0001", *binding, "computer"), "");
}

TEST_F(BindingInDomain, KnowsTheServersOfAUrl) {
    saveSetting("domaincontroller", "", SettingAccess::open);
    saveSetting("forest", "corp.test", SettingAccess::open);
    saveSetting("globalcatalog", "dc9.corp.test", SettingAccess::open);
    const struct {
        const char *url, *server;
    } cases[] = {
        {"ldap://", "ldap://dc1.corp.test:389"},
        {"ldap://Corp.Test", "ldap://dc1.corp.test:389"},
        {"gc://", "gc://dc9.corp.test"},
        {"gc://corp.test", "gc://dc9.corp.test"},
        {"gc://corp.test:3268/", "gc://dc9.corp.test"},
        {"ldap://corp.test/DC=corp,DC=test", "ldap://dc1.corp.test:389"},
        {"ldap:///DC=corp,DC=test", "ldap:///DC=corp,DC=test"},
        {"ldap://dc1.corp.test", "ldap://dc1.corp.test"},
        {"dc1.corp.test", "dc1.corp.test"},
    };
    for (const auto& c : cases)
        EXPECT_THAT(velmorix_url_parse(c.url), ElementsAre(c.server)) << c.url;
}

TEST_F(BindingInDomain, RemovesWhatIsBelowAnObject) {
    const BindingPtr binding = administrator();
    binding->connectToWritable();
    EXPECT_TRUE(ServerInDomain(DC1, "Corp.Test") && !ServerInDomain(DC1, "other.test") &&
                !ServerInDomain("", ""));
    const auto add = [&](const std::string& dn, const char* type) {
        const ADObject object(dn);
        object["objectClass"] = type;
        binding->add(object);
        return object;
    };
    const ADObject folder = add("OU=a," + ROOT, "organizationalUnit");
    add("CN=b,OU=a," + ROOT, "container");
    add("CN=longer than its parent,CN=b,OU=a," + ROOT, "container");
    binding->removeSubtree(ADObject("ou=A, DC=corp, DC=test"), false);
    EXPECT_EQ(binding->search({.base = folder.dn()}).size(), 1u);

    // As the computer itself, whose account is gone after that.
    const ADObject host = binding->search({.filter = "(sAMAccountName=host1$)"}).front();
    add("CN=service," + host.dn(), "serviceConnectionPoint");
    binding->removeSubtree(host, true);
    EXPECT_EQ(binding->search({.base = host.dn()}).size(), 1u);
    EXPECT_EQ(binding->fetch({.dn = host.dn()}).getInt("userAccountControl", 0) & 2, 2);
}

}  // namespace
}  // namespace zorv
