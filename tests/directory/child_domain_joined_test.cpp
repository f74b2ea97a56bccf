// Accounts of our own domain that have to do with another domain of our forest, one that this host
// never asks or can't reach.
#include "base/access/pam_lists.h"
#include "base/directory/caches.h"
#include "base/dns/test_clock.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/properties.h"
#include "base/membership/user_groups.h"
#include "base/nameservice/unix_groups.h"
#include "base/rights/reload.h"
#include "base/rights/rights.h"
#include "base/users/find.h"
#include "tests/directory/child_domain.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/store_editor.h"
#include "tests/directory/unix_entries.h"

namespace zorv {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

// In the zone web, ann has a role of her own, the members of "company" have one, and eve has one on
// the hosts that are in "euros".
class ChildDomain : public SampleAgentTest {
protected:
    static void SetUpTestSuite() {
        addChildDomain();
        editZones(R"(
new_store("web")
right("web", "pam-ssh", "app=sshd")
task("web", "role-ssh", "sysrights=11", ["pam-ssh"])
assign("web", "own", "role-ssh", "ptype=u", ["ann"])
assign("web", "shared", "role-ssh", "ptype=g", ["company"])
scope("web", "patched", "euros@eu.corp.test")
assign("web", "patchers", "role-ssh", "ptype=u", ["eve"], scope="patched")
add("CN=euros,CN=Groups," + zone_dn("web"), "serviceConnectionPoint",
    displayName="$ZorvGroupVersion4",
    keywords=["parentLink:)" +
                  EUROS_SID +
                  R"(", "login:euros", "gid:40900", "required:False"])
members = sam.search(find("company"), attrs=["member"])[0]["member"]
replace(find("company"), "member", [str(each) for each in members] + [find("emma")]))");
    }
    ~ChildDomain() override { stopAgent(); }

    static ADObject userWithGroups(const char* name) {
        const ADObject user = findUserByADName(name);
        fetchGroups(user, defaultOps);
        return user;
    }

    static void expectOurAccountsAreServed() {
        EXPECT_EQ(sam::loadSamAndReload({.force = true}), sam::LoadResult::installed);
        const ADObject ann = userWithGroups("ann");
        EXPECT_THAT(valuesIn(ann, "_groupSidList"), Contains(EUROS_SID));
        EXPECT_TRUE(refreshUnixGroups(ann));
        EXPECT_THAT(valuesIn(ann, "_unixGroups"), ElementsAre("company", "sysadmins"));
        for (const char* name : {"ann", "dee"})
            EXPECT_TRUE(sam::PamAppOk(userWithGroups(name), "sshd")) << name;
    }
    // Nobody serves "euros" any more, but ann's own list of groups has it.
    static void expectItsGroupIsStillDenied() {
        for (const char* name : {"euros", "euros@eu.corp.test", "eu.corp.test/euros"}) {
            Props().loadText(std::string("pam.deny.groups: ") + name);
            EXPECT_FALSE(IsUserAllowed(findUserByADName("ann"))) << name;
            EXPECT_TRUE(IsUserAllowed(findUserByADName("eve"))) << name;
        }
        Props().deleteProperty("pam.deny.groups");
    }
    static void expectNoSuchGroup() {
        EXPECT_FALSE(isUsable(findGroupByGID(40900, PrivateGroups::include)));
        EXPECT_THAT(checkedListing(DSObjectType_Group),
                    UnorderedElementsAre("staff", "developers", "company", "sysadmins"));
    }
    static bool hasRoleOfPatchedHosts() { return sam::PamAppOk(userWithGroups("eve"), "sshd"); }
};

TEST_F(ChildDomain, ThatIsExcludedCostsOnlyItsOwnAccounts) {
    configure("quorad.excluded.domains: eu.corp.test");
    startAgent("web");
    expectOurAccountsAreServed();
    expectNoSuchGroup();
    expectItsGroupIsStillDenied();
}

// The global catalog is located under the name of the forest's root.
TEST_F(ChildDomain, IsNotMissedByAHostThatMayNotAskTheForestsRoot) {
    configure("quorad.ldap.trust.local.domain.only: true");
    startAgent("web");
    updateJoinedDomain([](JoinedDomain& joined) { joined.forest = "ROOT.TEST"; });
    clearBindings();
    dcCache().flush(ZorvCache::Force::yes);
    expectOurAccountsAreServed();
    expectNoSuchGroup();
    expectItsGroupIsStillDenied();
}

TEST_F(ChildDomain, ThatIsDownStillNamesTheHostsGroups) {
    configure("dns.dc.eu.corp.test: host1.corp.test");
    startAgent("web");
    expectOurAccountsAreServed();
    EXPECT_THROW(findGroupByGID(40900, PrivateGroups::include), ZORVException);
    EXPECT_TRUE(hasRoleOfPatchedHosts());
}

// A group that is named without its domain is looked for in ours first.
TEST_F(ChildDomain, KeepsAGroupInAnOutageThoughItsNameWasMissing) {
    configure("dns.dc.eu.corp.test: host1.corp.test");
    ShiftedClock clock;
    startAgent();
    dcBinding()->storeNegative(AD_GROUP_CATEGORY, "sAMAccountName", "euros");
    EXPECT_FALSE(isUsable(findGroupByADName("euros")));
    clock.advance(std::chrono::minutes(61));
    // The group's own domain can't be asked, so its copy comes from the global catalog.
    dcCache().store(gcBinding()->fetch("CN=euros,DC=eu,DC=corp,DC=test",
                                       *getAttributesForCategory(AD_GROUP_CATEGORY),
                                       CacheOps::none));
    EXPECT_TRUE(isUsable(findGroupByADName("euros")));
    goOffline();
    EXPECT_TRUE(isUsable(findGroupByADName("euros")));
}

// Unlike those of another forest, its groups can hold our users.
TEST_F(ChildDomain, ThatIsDownMayAdmitOurUsersToTheAutomaticZone) {
    configure(
        "dns.dc.eu.corp.test: host1.corp.test\n"
        "auto.schema.allow.groups: company");
    startAgent("auto");
    EXPECT_TRUE(isUnixObject(findUserByUnixName("ann")));
    EXPECT_THROW(findUserByUnixName("eve"), ZORVException);
}

}  // namespace
}  // namespace zorv
