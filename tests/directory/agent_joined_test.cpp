#include <future>

#include "base/agent/agent.h"
#include "base/agent/cli_agent.h"
#include "base/binding/test_relay.h"
#include "base/cache/category_table.h"
#include "base/directory/caches.h"
#include "base/dns/test_clock.h"
#include "base/dns/test_daemon.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/host/health.h"
#include "base/locate/network_state.h"
#include "base/schemas/test_sample_zones.h"
#include "base/users/computer_helper.h"
#include "base/users/find.h"
#include "base/zones/hierarchy.h"
#include "tests/directory/sample_agent.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;

class Agent : public SampleAgentTest {
protected:
    ~Agent() override { stopAgent(); }

    static std::string uidOf(const std::string& name, CacheOps ops = defaultOps) {
        const ADObject user = findUserByUnixName(name, ops);
        return isUsable(user) ? user.getString("_Uid") : "none";
    }
    // Moves the computer to another zone without telling this host, and returns that zone's
    // settings "zone" and "schema".
    std::pair<std::string, std::string> moveComputerTo(const std::string& zone) {
        outputOf("rm -rf /tmp/before && cp -a /var/velmorix /tmp/before");
        joinZone(zone);
        const std::pair settings(loadSettingFileOnly("zone"), loadSettingFileOnly("schema"));
        outputOf("cp -a /tmp/before/. /var/velmorix");
        return settings;
    }
    static std::string machineTickets() { return readFile("/etc/krb5.ccache"); }

    // Shuts the agent down, and returns how long `work` goes on after that.
    static std::chrono::duration<double> timeToEnd(const std::future<void>& work) {
        const auto start = std::chrono::steady_clock::now();
        ADAgent::getAgent(false)->shutdown();
        work.wait();
        return std::chrono::steady_clock::now() - start;
    }

    ShiftedClock m_clock;
};

TEST_F(Agent, AnswersFromItsCacheUntilAControllerIsUp) {
    startAgent("web");
    const std::string uid = uidOf("ann");
    const SID sid = findObject("CORP\\ann", "user", UnixOnly::no, defaultOps).sid();
    const JoinedDomainPtr before = joinedDomain();
    goOffline();
    restartAgent();
    EXPECT_FALSE(isStarted());
    EXPECT_FALSE(IsSubSystemHealthy(HEALTH_HOST_AUTH));
    EXPECT_NE(uid, "none");
    EXPECT_EQ(uidOf("ann"), uid);
    EXPECT_EQ(findObject("CORP\\ann", "user", UnixOnly::no, defaultOps).sid(), sid);
    EXPECT_EQ(joinedDomain()->domainSid, sid.domainSID());
    EXPECT_THROW(uidOf("stranger"), ZORVException);

    goOnline();
    EXPECT_TRUE(isStarted());
    EXPECT_TRUE(IsSystemHealthy());
    EXPECT_EQ(joinedDomain()->computerGuid, before->computerGuid);
    EXPECT_TRUE(getZoneHierarchy()->isHierarchical());
    EXPECT_NE(uidOf("bob"), "none");
}

TEST_F(Agent, HasAHelperAndAnAttributeListForEveryCategory) {
    startAgent();
    for (const Category& category : CATEGORIES) {
        EXPECT_NE(helperForCategory(category.name), nullptr) << category.name;
        // The generic list stands in for a list that is not registered.
        EXPECT_EQ(getAttributesForCategory(category.name) == getGenericAttrs(),
                  category.attributes == AttrListId::generic)
            << category.name;
    }
    using enum AttrListId;
    for (const AttrListId id : {zone, userAndGroup, extension, extensionV2, azApplication,
                                azContainer, azOperation, azScope, azRole, azTask})
        EXPECT_NE(getAttributeList(id), getGenericAttrs()) << static_cast<unsigned>(id);
}

TEST_F(Agent, ShowsAndClosesTheConnectionOfADomain) {
    startAgent();
    EXPECT_EQ(getBindingPeerAddress("corp.test"), "10.77.0.1:389");
    disconnectBinding("CORP.TEST");
    EXPECT_EQ(getBindingPeerAddress("corp.test"), "");
    EXPECT_TRUE(isConnected());
    EXPECT_TRUE(isMachineAccountEnabled(nullptr));
}

TEST_F(Agent, FinishesItsVeryFirstStartLater) {
    outputOf("rm /var/velmorix/kset.forest /var/velmorix/kset.hostsid");
    goOffline();
    startAgent();
    for (int typed = 0; typed < 20; ++typed)
        EXPECT_ANY_THROW(findObject(VS("a@typo%d.test", typed), "user", UnixOnly::no, defaultOps));
    EXPECT_EQ(getBindings().size(), 2u);
    EXPECT_THROW(updateKrb5ConfWithDomains(), TryAgainException);

    goOnline();
    EXPECT_TRUE(getZoneHierarchy()->isComplete());
    EXPECT_TRUE(updateDomainInfoMap());
    EXPECT_EQ(ntlmDomainMap().getADDomain("corp"), "CORP.TEST");
    EXPECT_EQ(loadSettingFileOnly("forest"), "CORP.TEST");
    EXPECT_EQ(SID(loadSettingFileOnly("hostsid")).domainSID(), joinedDomain()->domainSid);
}

TEST_F(Agent, KeepsFewOfTheDomainsThatAreTypedAtALoginPrompt) {
    // Anybody can have such records in a DNS zone of their own.
    outputOf(
        "$ON_DC1 samba-tool dns add dc1.corp.test corp.test '*.wild' SRV "
        "'gone.corp.test 88 0 0' -s /mnt/etc/smb.conf -U Administrator%$DOMAIN_PASSWORD 2>&1");
    startAgent();
    const BindingPtr own = dcBinding();
    for (int typed = 0; typed < 150; ++typed)
        EXPECT_ANY_THROW(getBinding(VS("d%d.wild.corp.test", typed))->connect());
    EXPECT_LT(getBindings().size(), 40u);
    EXPECT_LT(networkState().copyDomainMap().size(), 110u);
    EXPECT_EQ(dcBinding(), own);
}

TEST_F(Agent, FollowsItsComputerToAnotherZone) {
    startAgent();
    EXPECT_EQ(uidOf("ann"), "10001");
    stopAgent();
    const auto [zone, schema] = moveComputerTo("rfc2307");

    startAgent();
    EXPECT_EQ(ADAgent::getAgent(false)->getZone(), zone);
    EXPECT_EQ(loadSettingFileOnly("schema"), schema);
    EXPECT_NE(uidOf("ann", cacheOnlyOps), "10001");
    EXPECT_EQ(uidOf("ann"), "11001");
}

TEST_F(Agent, FollowsItsComputerOutOfADeletedZone) {
    joinZone("rfc2307");
    const std::string zone = loadSettingFileOnly("zone");
    saveSetting("zone", Guid::generate().toString(), SettingAccess::open);
    saveSetting("zonename", "CN=gone,OU=Zones,DC=corp,DC=test", SettingAccess::open);
    saveSetting("schema", "Dynamic_Schema_2_0:4", SettingAccess::open);
    startAgent();
    EXPECT_EQ(loadSettingFileOnly("zone"), zone);
    EXPECT_EQ(uidOf("ann"), "11001");
}

TEST_F(Agent, BelievesOnlyAZoneThatItIsInOne) {
    // Whoever may create a computer account can give it this name, and these children.
    const std::string evil = "CN=evil,CN=Computers,DC=corp,DC=test";
    std::string ldif = "dn: " + evil + "\nobjectClass: computer\nsAMAccountName: evil$\n" +
                       "userAccountControl: 4096\ndisplayName: $ZorvZoneVersion4\n\n";
    for (int number = 0; number < 40; ++number)
        ldif +=
            VS("dn: CN=%d,%s\nobjectClass: serviceConnectionPoint\n", number, evil.c_str()) +
            "displayName: $ZorvComputerVersion2\nkeywords: parentLink:" + loadSetting("hostsid") +
            "\n\n";
    applyLdif(ldif);
    const std::string zone = loadSettingFileOnly("zone");
    startAgent();
    EXPECT_EQ(loadSettingFileOnly("zone"), zone);
    EXPECT_EQ(uidOf("ann"), "10001");
    stopAgent();

    // An earlier version may have believed them.
    saveSetting("zone", Guid::fromString(ldbValue(evil, "objectGUID")).toString(),
                SettingAccess::open);
    saveSetting("zonename", evil, SettingAccess::open);
    startAgent();
    EXPECT_EQ(loadSettingFileOnly("zone"), zone);
    EXPECT_EQ(uidOf("ann"), "10001");
    stopAgent();
    outputOf(std::string("$ON_DC1 ldbdel --recursive") + SAMPLE_DATABASE + "'" + evil + "'");
}

TEST_F(Agent, StaysInItsZoneAlthoughAnotherHostClaimsToBeIt) {
    // A host may write the keywords of its own extension object.
    std::string ldif, dns;
    for (int number = 0; number < 40; ++number) {
        const std::string dn = VS("CN=claims%d,CN=Computers,", number) + sampleZoneDN("web");
        ldif +=
            "dn: " + dn + "\nobjectClass: serviceConnectionPoint\n" +
            "displayName: $ZorvComputerVersion4\nkeywords: parentLink:" + loadSetting("hostsid") +
            "\n\n";
        dns += " '" + dn + "'";
    }
    applyLdif(ldif);
    const std::string zone = loadSettingFileOnly("zone");
    for (int start = 0; start < 3; ++start) {
        startAgent();
        EXPECT_EQ(loadSettingFileOnly("zone"), zone);
        EXPECT_EQ(uidOf("ann"), "10001");
        stopAgent();
    }
    outputOf(std::string("$ON_DC1 ldbdel") + SAMPLE_DATABASE + dns);
}

TEST_F(Agent, FlushesTheDataOfItsFormerZoneAlsoAfterARestart) {
    configure("queueable.random.delay.interval: 10\n");  // minutes
    startAgent();
    EXPECT_EQ(uidOf("ann"), "10001");
    stopAgent();
    moveComputerTo("rfc2307");

    startAgent();
    restartAgent();
    m_clock.advance(11min);
    awaitBackgroundWork();
    EXPECT_NE(uidOf("ann", cacheOnlyOps), "10001");
}

TEST_F(Agent, TakesAZoneSettingInItsOldForm) {
    const std::string zone = loadSettingFileOnly("zone");
    saveSetting("zone", zone.substr(0, 8) + "-" + zone.substr(8), SettingAccess::open);
    goOffline();
    startAgent();
    EXPECT_EQ(loadSettingFileOnly("zone"), zone);
}

TEST_F(Agent, ReportsItsStateOnItsComputerObject) {
    startAgent();
    EXPECT_TRUE(updateInfo2ComputerObject({.currentDC = "dc9.corp.test", .connector = "con7"}));
    const ADObject computer = findComputer(nullptr, UseCache::no);
    EXPECT_EQ(computer.getString("_CurrentDC"), "dc9.corp.test");
    EXPECT_EQ(computer.getString("_CurrentConnector"), "con7");
    EXPECT_EQ(computer.getString("_PreferredSite"), "Default-First-Site-Name");
    EXPECT_EQ(extractUpTime(" 10:15:01 up 5 days,  3:02,  2 users,  load average: 0.00, 0.01\n"),
              "5 days,  3:02");
}

TEST_F(Agent, AddsAnotherComputerToItsOwnZoneOnly) {
    applyLdif(
        "dn: CN=host3,CN=Computers,DC=corp,DC=test\nobjectClass: computer\n"
        "sAMAccountName: host3$\ndNSHostName: host3.corp.test");
    outputOf("echo $DOMAIN_PASSWORD | kinit -c /tmp/admin.ccache Administrator");
    ADBinding admin({.domain = "corp.test"}, "FILE:/tmp/admin.ccache");
    admin.connect();
    startAgent();
    const ADObject host3 = admin.fetch({.dn = "CN=host3,CN=Computers,DC=corp,DC=test",
                                        .attributes = {"objectCategory", "dNSHostName"}});
    ComputerObjectHelper& helper = ComputerObjectHelper::instance();
    EXPECT_TRUE(helper.addExtendedObject(host3, admin).isNull()) << "it is in no zone";
    host3["_ZoneGuid"] = joinedDomain()->zone;
    EXPECT_EQ(helper.addExtendedObject(host3, admin).dn(),
              "CN=host3.corp.test,CN=Computers," + sampleZoneDN("classic"));
    host3["_ZoneGuid"] = Guid::generate().toString();
    EXPECT_THROW(helper.addExtendedObject(host3, admin), BadDataException);
}

TEST_F(Agent, RenewsItsTicketBeforeAndAfterItExpires) {
    startAgent();
    const std::string first = machineTickets();
    ageBindings();
    EXPECT_EQ(machineTickets(), first);

    outputOf(
        "kinit -k -l 1s -c /etc/krb5.ccache 'host1$'; while klist -sc /etc/krb5.ccache; do sleep "
        "0.2; done");
    dcBinding()->disconnect();
    EXPECT_EQ(uidOf("ann"), "10001");
    EXPECT_NO_THROW(outputOf("klist -sc /etc/krb5.ccache"));

    // The sample domain's tickets last ten hours.
    const std::string second = machineTickets();
    m_clock.advance(6h);
    ageBindings();
    EXPECT_NE(machineTickets(), second);
    EXPECT_FALSE(dcBinding()->isConnected()) << "the idle connection is closed";
    EXPECT_EQ(uidOf("bob"), "10002");
}

TEST_F(Agent, StaysDisconnectedWhileItsAccountIsDisabled) {
    const auto setAccountControl = [](int bits) {
        inDirectory(
            VS("import ldb\ndn = sam.search(expression='sAMAccountName=host1$')[0].dn\n"
               "sam.modify(ldb.Message.from_dict(sam, {'dn': str(dn), "
               "'userAccountControl': '%d'}, ldb.FLAG_MOD_REPLACE))",
               bits));
    };
    constexpr int WORKSTATION = 0x1000, DISABLED = 0x2;
    startAgent();
    disconnectBindings();
    setAccountControl(WORKSTATION | DISABLED);
    ageBindings();
    EXPECT_FALSE(isConnected());
    setAccountControl(WORKSTATION);
    ageBindings();
    EXPECT_TRUE(isConnected());
}

TEST_F(Agent, FlushesOnlyWhatItCanReadAgain) {
    startAgent();
    EXPECT_EQ(uidOf("ann"), "10001");
    const Guid eve = findUserByADName("eve").guid();
    // The bindings don't know yet.
    stopController("DC1");
    EXPECT_THROW(flushAllCaches(), TryAgainException);
    ScheduleBGAllCacheFlush();
    awaitBackgroundWork();
    EXPECT_EQ(uidOf("ann"), "10001");

    goOnline();
    m_clock.advance(1min);
    awaitBackgroundWork();
    EXPECT_TRUE(dcCache().fetch(eve).isNull());
    EXPECT_EQ(uidOf("bob", cacheOnlyOps), "10002") << "the zone's users are fetched again";

    goOffline();
    restartAgent();
    EXPECT_TRUE(loadedZoneHierarchy()->isComplete());
}

TEST_F(Agent, EndsALongSearchWhenItShutsDown) {
    startAgent();
    auto search = std::async(std::launch::async, [] {
        dcBinding()->pagedSearch(1, {.filter = "(sn=Number*)", .attributes = {"sn"}}, defaultOps);
    });
    while (getActiveSearchCount() == 0) std::this_thread::yield();
    EXPECT_TRUE(refreshBindings()) << "no binding moves under a search";
    constexpr int DEFAULT_LDAP_TIMEOUT = 7;
    EXPECT_LT(timeToEnd(search).count(), DEFAULT_LDAP_TIMEOUT);
    EXPECT_THROW(search.get(), SystemException);
}

TEST_F(Agent, WaitsOnlyOnceForASilentControllerWhenItShutsDown) {
    constexpr int TIMEOUT = 3;
    configure(VS("quorad.ldap.timeout: %d\nquorad.ldap.timeout.search: %d", TIMEOUT, TIMEOUT));
    for (const bool isConnected : {true, false}) {
        SCOPED_TRACE(isConnected ? "in a search" : "while connecting");
        Relay controller("10.77.0.1");
        startAgent();
        if (!isConnected) dcBinding()->disconnect();
        controller.cutAfter(0);
        controller.takeTraffic();
        auto search = std::async(std::launch::async, [] {
            dcBinding()->search({.filter = "(sn=nobody)", .attributes = {"sn"}}, CacheOps::none);
        });
        while (controller.takeTraffic().empty()) std::this_thread::sleep_for(10ms);
        // A second attempt would get twice the time of the first.
        EXPECT_LT(timeToEnd(search).count(), 2 * TIMEOUT);
        EXPECT_THROW(search.get(), LDAPException);
        stopAgent();
    }
}

// Runs in a process of its own. Exits with 0 when all went well.
[[noreturn]] void lookUpAsUser() {
    const CliZone zone{loadSetting("zonename"), loadSetting("zone"), loadSetting("schema")};
    const std::string cache = "FILE:/tmp/user.ccache";
    const auto binding = std::make_shared<ADBinding>(ADTarget{.domain = "corp.test"}, cache);
    binding->connect();
    CreateCLIAgent(binding, zone, cache);
    const bool works = isStarted() && joinedDomain()->principal == "Administrator@CORP.TEST" &&
                       getDomainList()->find("corp.test") &&
                       findUserByUnixName("bob", defaultOps).getString("_Uid") == "10002";
    _exit(works ? 0 : 1);
}

TEST_F(Agent, OfACommandLineProgramLeavesTheDaemonsFilesAlone) {
    outputOf("echo $DOMAIN_PASSWORD | kinit -c /tmp/user.ccache Administrator");
    FILE* daemon = popen("$BUILD/tests/agent_console/agent_console >/tmp/daemon.out", "we");
    fputs("health\n", daemon);
    fflush(daemon);
    outputOf("until grep -qs '^ok' /tmp/daemon.out; do sleep 0.05; done");
    const std::string listing =
        "find /var/velmorix /etc/krb5.* -type f -printf '%p %T@ %s\\n' | sort";
    const std::string before = outputOf(listing);

    EXPECT_EXIT(lookUpAsUser(), testing::ExitedWithCode(0), "");
    EXPECT_EQ(outputOf(listing), before);
    EXPECT_EQ(pclose(daemon), 0);
}

TEST_F(Agent, OfANewProcessAnswersFromTheCacheWhileNoControllerDoes) {
    const auto askNewProcess = [](const std::string& last) {
        return outputOf("printf '%s\\n' 'find ann' 'find nobody' 'search (cn=user000*)' " + last +
                        " | $BUILD/tests/agent_console/agent_console"
                        " | grep -oE '^(ok|error|not found)'");
    };
    EXPECT_EQ(askNewProcess(""), "ok\nnot found\nok\n");
    stopController("DC1");
    EXPECT_EQ(askNewProcess("'find user0777'"), "ok\nnot found\nok\nerror\n");
    startController("DC1");
}

TEST_F(Agent, IsServedByTheConsole) {
    const std::string answers = outputOf(
        "printf '%s\\n' help domains refresh-domains age flush reload health 'age twice' nonsense |"
        "$BUILD/tests/agent_console/agent_console | grep -E '^(ok|error|not found|connected)|NTLM "
        "NAME'");
    EXPECT_THAT(answers,
                testing::MatchesRegex("ok\n +NTLM NAME += CORP\n(ok\n){5}connected: true\nok\n"
                                      "error -1 usage: age\nerror -1 unknown command.*"));
    outputOf("rm /var/velmorix/kset.domain");
    EXPECT_EQ(outputOf("$BUILD/tests/agent_console/agent_console </dev/null 2>/dev/null; echo $?"),
              "1\n");
}

}  // namespace
}  // namespace zorv
