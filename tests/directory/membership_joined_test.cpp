#include <atomic>
#include <filesystem>

#include "base/directory/caches.h"
#include "base/dns/test_clock.h"
#include "base/domains/agent_context.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/test_log.h"
#include "base/kerberos/logon.h"
#include "base/kerberos/slots.h"
#include "base/membership/apply_pac.h"
#include "base/membership/group_members.h"
#include "base/membership/group_walk.h"
#include "base/membership/user_groups.h"
#include "base/membership/validate.h"
#include "base/tickets/user_keys.h"
#include "base/tickets/verify_credentials.h"
#include "base/users/find.h"
#include "tests/directory/sample_accounts.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/search_hook.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

constexpr CacheOps FORCED = refreshOps | CacheOps::forced;

class Membership : public SampleAgentTest {
protected:
    Membership() {
        configure(
            "quorad.cache.expires.user.membership: 60\n"
            "quorad.cache.expires.group.membership: 60");
    }
    ~Membership() override {
        searchHook.fill({});
        stopAgent();
    }

    static ADObject groupNamed(const std::string& name) { return findGroupByADName(name); }
    static ADObject cached(const ADObject& object) { return dcCache().fetch(object.guid()); }

    static Texts groupsOf(const std::string& name, CacheOps ops = defaultOps) {
        const ADObject user = findUserByName(name);
        fetchGroups(user, ops);
        return valuesIn(user, "_groupSidList");
    }
    static Texts membersOf(const std::string& name, const char* list = "_Members") {
        const ADObject group = groupNamed(name);
        EXPECT_TRUE(checkMembershipRefresh(group, defaultOps)) << name;
        return valuesIn(group, list);
    }

    // What the controller itself says.
    static Texts tokenGroupsOf(const std::string& name) {
        return withAccounts("print(*(s for s in map(text, values('" + name +
                            "', 'tokenGroups')) if s.startswith('S-1-5-21')))");
    }
    static Texts transitiveMembersOf(const std::string& name) {
        return withAccounts(R"py(
rule = "(&(objectClass=user)(memberOf:1.2.840.113556.1.4.1941:=%s))" % dn(")py" +
                            name + R"py(")
print(*(text(found["objectSid"][0]) for found in sam.search(
    "OU=Staff,DC=corp,DC=test", expression=rule, attrs=["objectSid"])))
)py");
    }

    ShiftedClock clock;
};

TEST_F(Membership, IsTheSameFromEverySource) {
    withAccounts(R"py(
user("nina", 11001)
group("g1", GLOBAL, "nina"); group("g2", GLOBAL, "g1"); join("g1", "g2")
group("u1", UNIVERSAL, "g2"); group("u2", UNIVERSAL, "u1")
group("l1", LOCAL, "u2"); group("l2", LOCAL, "l1"); group("l3", LOCAL, "nina")
group("above-primary", UNIVERSAL, "Domain Users")
group("mail", 2, "nina")
)py");
    const Texts expected = tokenGroupsOf("nina");
    ASSERT_EQ(expected.size(), 9u);
    startAgent();

    const struct {
        std::string configuration, logged;
    } sources[] = {{"", "from S4U PAC"},
                   {"quorad.use.s4u: false", "from tokenGroups"},
                   {"quorad.use.tokengroups: false", "by walking group hierarchy"}};
    for (const auto& source : sources) {
        configure(source.configuration);
        const CapturedLog log("DEBUG");
        clock.advance(61s);
        EXPECT_EQ(groupsOf("nina"), expected) << source.logged;
        EXPECT_THAT(log.text(), HasSubstr(source.logged));
    }

    // For a user of another domain of the forest, the token lacks our domain-local groups.
    GroupWalk walk(findUserByName("nina"), defaultOps);
    walk.add(withAccounts("print(*map(text, values('nina', 'tokenGroupsGlobalAndUniversal')))"));
    walk.findDomainLocalGroups();
    EXPECT_THAT(walk.groups(), testing::ElementsAreArray(expected));

    KerberosContext context = cloneAgentContext();
    const Logon logon = getCredentialsForPrincipal(context, "nina", SAMPLE_PASSWORD);
    const KerberosTicket ticket = verifyCredentials(context, *logon.creds, "nina");
    const ADObject nina = findUserByName("nina");
    nina.erase("_groupSidList");
    EXPECT_EQ(parsePACInfo(context, nina, *ticket, {.updateGroups = true}, defaultOps),
              PacResult::applied);
    EXPECT_EQ(valuesIn(nina, "_groupSidList"), expected);

    const ADObject eve = findUserByName("eve");
    EXPECT_EQ(parsePACInfo(context, eve, *ticket, {.updateGroups = true}, defaultOps),
              PacResult::otherAccount);
    EXPECT_THAT(valuesIn(cached(eve), "_groupSidList"), Not(Contains(sidOfAccount("g1"))));

    configure("quorad.use.tokengroups: true\nquorad.get.builtin.membership: true");
    clock.advance(61s);
    EXPECT_THAT(groupsOf("nina"), Contains("S-1-5-32-545"));
}

TEST_F(Membership, OfAnActiveUserLastsAsLongAsTheTgt) {
    // The test itself is the process of uid 0.
    withAccounts("user('pam', 11002); group('timed', GLOBAL, 'pam')");
    configure("microsoft.pam.privilege.escalation.enabled: true");
    startAgent();
    const ADObject user = findUserByName("pam");
    user["_Uid"] = 0;
    const KerberosContext context = cloneAgentContext();
    saveUserAuthInfo(context, "pam@CORP.TEST", ENCTYPE_AES256_CTS_HMAC_SHA1_96, SAMPLE_PASSWORD,
                     "");
    clock.advance(61s);
    fetchGroups(user, defaultOps);
    EXPECT_GT(user.getUnixTime("_MSPAMTGTExpireTime", 0), wallSeconds());
    const Texts groups = tokenGroupsOf("pam");
    EXPECT_EQ(valuesIn(user, "_groupSidList"), groups);

    // Without the key, the list of that TGT stands until the TGT ends.
    clearAllUserAuthInfo("pam@CORP.TEST");
    withAccounts("leave('timed', 'pam')");
    clock.advance(61s);
    fetchGroups(user, defaultOps);
    refreshPwdTimes(user);
    EXPECT_EQ(valuesIn(user, "_groupSidList"), groups);
    user["_MSPAMTGTExpireTime"] = wallSeconds();
    fetchGroups(user, defaultOps);
    EXPECT_EQ(valuesIn(user, "_groupSidList"), tokenGroupsOf("pam"));
    EXPECT_FALSE(user.attributeExists("_MSPAMTGTExpireTime"));
}

TEST_F(Membership, IsWalkedThroughThirtyTwoLevels) {
    withAccounts(R"py(
user("leo", 11006); group("level1", LOCAL, "leo")
for level in range(2, 34):
    group(f"level{level}", LOCAL, f"level{level - 1}")
)py");
    configure("quorad.use.s4u: false\nquorad.use.tokengroups: false");
    startAgent();
    const Texts groups = groupsOf("leo");
    EXPECT_THAT(groups, Contains(groupNamed("level32").sid().toMSString()));
    EXPECT_THAT(groups, Not(Contains(groupNamed("level33").sid().toMSString())));
}

TEST_F(Membership, LeavesOutTheUsersFormerSids) {
    startAgent();
    const ADObject ann = findUserByName("ann");
    const std::string admins = groupNamed("admins").sid().toMSString();
    ann["sIDHistory"] = SID(admins).binary();
    clock.advance(61s);
    fetchGroups(ann, defaultOps);
    EXPECT_THAT(
        valuesIn(cached(ann), "_groupSidList"),
        testing::AllOf(Contains(groupNamed("staff").sid().toMSString()), Not(Contains(admins))));
}

TEST_F(Membership, BringsThePasswordTimesOfThePac) {
    configure("quorad.unknown.password.expire: true");
    startAgent();
    const ADObject ann = findUserByName("ann");
    const std::string lastSet = ann.getString("pwdLastSet");
    ann["pwdLastSet"] = 1;
    refreshPwdTimes(ann);
    EXPECT_EQ(ann.getString("pwdLastSet"), lastSet);
    EXPECT_NE(cached(ann).getString("_maxPwdAge"), "-1");

    // The KDC gives no ticket for a disabled account.
    const ADObject disabled = findUserByName("user0009");
    refreshPwdTimes(disabled);
    EXPECT_EQ(cached(disabled).getString("_maxPwdAge"), "-1");
}

TEST_F(Membership, IsValidatedByEachKindOfName) {
    startAgent();
    const struct {
        std::string user, group;
        GroupKind kind;
        bool isMember;
    } cases[] = {
        {"bob", "company", GroupKind::unixName, true},
        {"bob", "staff@corp.test", GroupKind::windowsName, true},
        {"bob", "staff@corp.test", GroupKind::unixName, false},
        {"bob", "Domain Users", GroupKind::either, true},
        {"bob", "admins", GroupKind::either, false},
        {"bob", "nothing", GroupKind::either, false},
        {"nobody here", "staff", GroupKind::either, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(isUserInGroups(c.user, {"missing", c.group}, c.kind, defaultOps), c.isMember)
            << c.user << " in " << c.group;
    EXPECT_EQ(isUserInGroupSlot()("cy", "staff@corp.test"), true);

    const ADObject dee = findUserByName("dee");
    dee["_Gid"] = 20004;
    EXPECT_TRUE(validateUserGroup(dee, {"admins"}, GroupKind::unixName, defaultOps));
    EXPECT_FALSE(internalValidateUserGroup(dee, {"admins"}, GroupKind::unixName,
                                           PrimaryGid::skipped, defaultOps));

    // Offline, a list of any age answers. No list is no answer.
    findUserByName("eve");
    goOffline();
    clock.advance(61s);
    EXPECT_TRUE(isUserInGroups("bob", {"company"}, GroupKind::unixName, defaultOps));
    EXPECT_EQ(
        errorCodeOf([] { isUserInGroups("eve", {"company"}, GroupKind::unixName, defaultOps); }),
        result::NETWORK_ERROR);
    EXPECT_EQ(isUserInGroupSlot()("eve", "staff@corp.test"), std::nullopt);
}

TEST_F(Membership, OfACircleIsWhatTheControllerSays) {
    withAccounts(R"py(
sam.newcomputer("pc1", computerou="OU=Staff"); sam.newcomputer("pc2", computerou="OU=Staff")
change("pc1", "dNSHostName", "PC1.branch.test")
sam.add({"dn": "CN=contact,OU=Staff,DC=corp,DC=test", "objectClass": "contact"})
sam.add({"dn": r"CN=Odd\, (one)*,OU=Staff,DC=corp,DC=test", "objectClass": "user", "sAMAccountName": "odd"})
group("shared", GLOBAL, "cy", "pc2")
group("ring3", GLOBAL, "eve", "shared"); group("ring2", GLOBAL, "bob", "ring3", "pc1")
group("ring1", GLOBAL, "ann", "ring2", "shared"); join("ring3", "ring1")
change("ring2", "member", "CN=contact,OU=Staff,DC=corp,DC=test", "add")
change("ring2", "member", r"CN=Odd\, (one)*,OU=Staff,DC=corp,DC=test", "add")
)py");
    configure("quorad.fetch.object.count: 2");
    startAgent();
    const Texts everybody = transitiveMembersOf("ring1");
    ASSERT_EQ(everybody.size(), 7u);
    for (const char* name : {"ring1", "ring2", "ring3"}) {
        EXPECT_EQ(membersOf(name, "_ExpandedADMembers"), everybody) << name;
        EXPECT_EQ(membersOf(name), (Texts{"ann", "bob", "cy"})) << name;
        EXPECT_EQ(membersOf(name, "_SubGroups").size(), 3u) << name;
    }
    EXPECT_THAT(membersOf("shared", "_MembersDN"),
                testing::ElementsAre("cn=cy,ou=staff,dc=corp,dc=test"));

    const ADObject ring = groupNamed("ring1");
    fetchGroupComputers(ring, defaultOps);
    EXPECT_EQ(valuesIn(cached(ring), "_Computers"), (Texts{"pc1.branch.test", "pc2.corp.test"}));

    // The others' lists are fresh and still have ann, but must not bring her back.
    withAccounts("leave('ring1', 'ann')");
    configure("quorad.group.membership.subgroup.usncheck: false");
    EXPECT_EQ(refreshGroupUsers(ring, defaultOps), MemberFetch::rebuilt);
    EXPECT_EQ(membersOf("ring1"), (Texts{"bob", "cy"}));
}

// A controller returns at most 1,000 entries to a search without paging.
TEST_F(Membership, IsNeverAskedForMoreObjectsThanAnAnswerHolds) {
    withAccounts(R"py(
group("crowd", GLOBAL)
sam.add_remove_group_members("crowd", ["user%04d" % i for i in range(1, 1002)])
)py");
    configure("quorad.fetch.object.count: 5000");
    startAgent();
    size_t most = 0;
    searchHook.fill([&](std::string_view filter, Texts&) {
        size_t objects = 0;
        for (size_t at = 0; (at = filter.find("(distinguishedName=", at)) != filter.npos; ++at)
            ++objects;
        most = std::max(most, objects);
    });
    EXPECT_EQ(membersOf("crowd", "_ExpandedADMembers").size(), 1001u);
    EXPECT_GT(most, 100u);
    EXPECT_LE(most, 1000u);
}

TEST_F(Membership, IsFoundOverAllLevelsOfZones) {
    startAgent("web");
    EXPECT_EQ(membersOf("company"), (Texts{"ann", "bob", "cooper", "dee"}));
    EXPECT_EQ(findUserByUnixName("bob").getString("_Uid"), "33002");
    const std::string dn = "CN=staff,OU=Staff,DC=corp,DC=test";
    EXPECT_EQ(valuesIn(fetchGroupMembersDN(dn, defaultOps), "_MembersDN").size(), 3u);
    EXPECT_FALSE(isUsable(fetchGroupMembersDN("CN=ann,OU=Staff,DC=corp,DC=test", defaultOps)));
}

TEST_F(Membership, ThroughThePrimaryGroupCountsWhenConfigured) {
    withAccounts(R"py(
user("prim", 11003); group("first", GLOBAL, "prim", "ann")
change("prim", "primaryGroupID", sid("first").split("-")[-1])
)py");
    startAgent();
    EXPECT_EQ(membersOf("first"), Texts{"ann"});
    configure("quorad.get.primarygroup.membership: true");
    refreshGroupUsers(groupNamed("first"), defaultOps);
    EXPECT_EQ(membersOf("first"), (Texts{"ann", "prim"}));
    EXPECT_THAT(membersOf("first", "_ExpandedADMembers"), Contains(sidOfAccount("prim")));
}

TEST_F(Membership, ThatComesInRangesIsReadWhole) {
    const Texts sids = withAccounts(R"py(
names = ["user%04d" % number for number in range(1, 26)]
group("ranged", GLOBAL, *names)
print(*map(sid, names))
)py");
    startAgent();
    std::atomic<int> ranges = 0;
    answerInRanges("member", 10, ranges);
    EXPECT_EQ(membersOf("ranged", "_ExpandedADMembers"), sids);
    EXPECT_EQ(ranges, 3);
}

TEST_F(Membership, ChangesShowInBothDirections) {
    withAccounts(
        "user('joe', 11004); group('inner', GLOBAL, 'bob'); group('outer', GLOBAL, 'inner')");
    const std::string outer = sidOfAccount("outer");
    startAgent();
    EXPECT_THAT(groupsOf("joe"), Not(Contains(outer)));
    EXPECT_EQ(membersOf("outer"), Texts{"bob"});

    // The user's new groups have those groups refreshed in the background, before they expire.
    withAccounts("join('inner', 'joe')");
    clock.advance(10s);
    EXPECT_THAT(groupsOf("joe", FORCED), Contains(outer));
    awaitBackgroundWork();
    EXPECT_EQ(valuesIn(groupNamed("outer"), "_Members"), (Texts{"bob", "joe"}));

    // Expired lists are served once more. The nested group is read anew first, so its cached copy
    // no longer differs from the directory.
    withAccounts("leave('inner', 'joe')");
    clock.advance(61s);
    EXPECT_EQ(refreshGroupUsers(findGroupByADName("inner", refreshOps), defaultOps),
              MemberFetch::rebuilt);
    EXPECT_EQ(membersOf("outer"), (Texts{"bob", "joe"}));
    awaitBackgroundWork();
    EXPECT_EQ(membersOf("outer"), Texts{"bob"});
    EXPECT_THAT(groupsOf("joe"), Not(Contains(outer)));

    // In the foreground, although the nested group's lists are fresh.
    awaitBackgroundWork();
    EXPECT_EQ(refreshGroupUsers(groupNamed("outer"), defaultOps), MemberFetch::unchanged);
    withAccounts("join('inner', 'cy')");
    EXPECT_EQ(refreshGroupUsers(groupNamed("outer"), defaultOps), MemberFetch::rebuilt);
    EXPECT_EQ(membersOf("outer"), (Texts{"bob", "cy"}));
}

TEST_F(Membership, ChangesFlushGroupsOrTellTheRolesWhenConfigured) {
    withAccounts("user('kim', 11005); group('plain', GLOBAL)");
    configure("quorad.user.trigger.group.refresh.only.zone.groups: true");
    startAgent();
    const ADObject group = groupNamed("plain");
    groupsOf("kim");
    withAccounts("join('plain', 'kim')");
    clock.advance(61s);
    groupsOf("kim");
    EXPECT_TRUE(std::filesystem::exists("/var/velmorix/.xr.cache.needs.refreshing"));

    configure("quorad.user.flush.changed.parent.groups: true");
    withAccounts("leave('plain', 'kim')");
    clock.advance(61s);
    EXPECT_FALSE(cached(group).isNull());
    groupsOf("kim");
    EXPECT_TRUE(cached(group).isNull());
}

TEST_F(Membership, SurvivesRefreshesThatFindNoChange) {
    withAccounts(
        "group('steady', GLOBAL, 'ann', 'bob', 'eve'); group('set', GLOBAL, 'ann', 'bob')\n"
        "group('above-set', GLOBAL, 'set')\n"
        "user('left', 11007); group('swept', GLOBAL, 'ann', 'left')");
    startAgent();
    const auto refreshInBackground = [&](const char* name) {
        clock.advance(61s);
        EXPECT_TRUE(scheduleMemberRefresh(groupNamed(name), defaultOps));
        awaitBackgroundWork();
        return valuesIn(groupNamed(name), "_Members");
    };
    EXPECT_EQ(membersOf("steady"), (Texts{"ann", "bob"}));

    // A cached member who is no Unix user any more goes.
    const ADObject bob = findUserByName("bob");
    bob.erase("_UnixName");
    dcCache().store(bob);
    EXPECT_EQ(refreshInBackground("steady"), Texts{"ann"});

    // Of members who have left the cache, only the directory can say who goes.
    EXPECT_EQ(membersOf("swept"), (Texts{"ann", "left"}));
    withAccounts("sam.delete('CN=left,CN=Users,CN=classic,OU=Zones,DC=corp,DC=test')");
    for (const char* name : {"ann", "left"}) dcCache().flush(findUserByName(name));
    EXPECT_EQ(refreshInBackground("swept"), Texts{"ann"});

    const ADObject overridden = groupNamed("set");
    overridden["_MembershipOver"] = true;
    overridden["_Members"] = Texts{"cy", "local"};
    dcCache().store(overridden);
    EXPECT_EQ(refreshInBackground("set"), (Texts{"cy", "local"}));
    EXPECT_EQ(membersOf("set", "_ExpandedADMembers"), transitiveMembersOf("set"));
    EXPECT_EQ(membersOf("above-set"), (Texts{"cy", "local"}));
    EXPECT_EQ(refreshInBackground("above-set"), (Texts{"cy", "local"}));
}

TEST_F(Membership, IsNotCutShortWhenTheControllerStops) {
    withAccounts(
        "group('deep', GLOBAL, 'cy'); group('mid', GLOBAL, 'bob', 'deep')\n"
        "group('top', GLOBAL, 'ann', 'mid')");
    configure("quorad.use.s4u: false\nquorad.use.tokengroups: false");
    startAgent();
    std::atomic<int> searchesLeft = 0;
    const auto stopAtSearch = [&](int number, const std::string& part) {
        searchesLeft = number;
        searchHook.fill([&, part](std::string_view filter, Texts&) {
            if (containsNoCase(filter, part) && --searchesLeft == 0) stopController("DC1");
        });
    };

    const ADObject top = groupNamed("top");
    stopAtSearch(1, "CN=cy,");
    EXPECT_FALSE(checkMembershipRefresh(top, defaultOps));
    EXPECT_LE(searchesLeft, 0);
    EXPECT_FALSE(cached(top).attributeExists("_ExpandedADMembers"));
    EXPECT_THROW(fetchGroupMembersDN(top.dn(), defaultOps), BaseException);
    goOnline();
    EXPECT_EQ(membersOf("top"), (Texts{"ann", "bob", "cy"}));

    const ADObject before = cached(top);
    withAccounts("join('deep', 'dee'); leave('top', 'ann')");
    clock.advance(61s);
    stopAtSearch(1, "CN=dee,");
    EXPECT_EQ(refreshGroupUsers(top, FORCED), MemberFetch::couldNotAsk);
    for (const char* name : {"_Members", "_ExpandedADMembers", "_MembershipAcquired"})
        EXPECT_EQ(valuesIn(cached(top), name), valuesIn(before, name)) << name;
    goOnline();

    const ADObject cy = findUserByName("cy");
    fetchGroups(cy, defaultOps);
    const ADObject known = cy.clone();
    clock.advance(61s);
    stopAtSearch(4, "(member=");
    fetchGroups(cy, FORCED);
    EXPECT_LE(searchesLeft, 0);
    for (const char* name : {"_groupSidList", "_MembershipAcquired"}) {
        EXPECT_EQ(valuesIn(cy, name), valuesIn(known, name)) << name;
        EXPECT_EQ(valuesIn(cached(cy), name), valuesIn(known, name)) << name;
    }
}

}  // namespace
}  // namespace zorv
