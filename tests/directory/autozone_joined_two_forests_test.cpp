// The zone without zone data on a host whose domain trusts another forest.
#include "tests/directory/sample_accounts.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/unix_entries.h"

namespace zorv {
namespace {

using AutoZoneWithTrust = SampleAgentTest;

TEST_F(AutoZoneWithTrust, KeepsNamesakesApart) {
    const SID foreign(addForeignUser("ann"));
    startAgent("auto");
    const ADObject namesake = findUserByName("ann@other.test");
    EXPECT_EQ(namesake.getString("_UnixName"), "other+ann");
    EXPECT_EQ(findUserByUnixName("other+ann").sid(), foreign);

    for (const CacheOps ops : {CacheOps::store, defaultOps}) {
        EXPECT_THAT(
            checkedListing(DSObjectType_User, ops),
            testing::IsSupersetOf({"ann", "other+ann", "administrator", "other+administrator"}));
        EXPECT_EQ(findUserByUnixName("ann").dn(), "CN=ann,OU=Staff,DC=corp,DC=test");
    }
    EXPECT_THAT(checkedListing(DSObjectType_Group),
                testing::IsSupersetOf({"domain_users", "other+domain_users"}));
}

}  // namespace
}  // namespace zorv
