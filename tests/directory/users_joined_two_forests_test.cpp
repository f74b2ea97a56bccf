// Users of the other forest who have a profile in our zone.
#include "base/dns/test_daemon.h"
#include "tests/agent_console/account_entries.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/zone_editing.h"

namespace zorv {
namespace {

class ForeignUsers : public SampleAgentTest {
protected:
    // The other forest has an ann too.
    static void SetUpTestSuite() {
        const std::string sid = trim(outputOf(
            "$ON_DC3 sh -c 'samba-tool user add ann Other.pass1 -s /mnt/etc/smb.conf >/dev/null && "
            "samba-tool user show ann -s /mnt/etc/smb.conf' | sed -n 's/^objectSid: //p'"));
        editZones("user_profile('oann', None, 9000, parentLink='" + sid +
                  "', foreign=True, upn='ann@other.test')");
    }
};

TEST_F(ForeignUsers, AreToldFromOursWithTheSameAccountName) {
    startAgent();
    for (const char* name : {"oann", "ann@other.test", "OTHER\\ann", "other.test/Users/ann"})
        EXPECT_EQ(passwdEntryByName(name), "oann:x:9000:20001:-:/home:/bin/sh") << name;
    EXPECT_EQ(findUserByName("ann").getString("_Uid"), "10001");
}

TEST_F(ForeignUsers, AreKnownByTheirProfilesBehindAOneWayTrust) {
    makeTrustOneWay();
    startAgent();
    for (const ADObject& user :
         {findUserByUID(9000), findUserByName("oann"), findUserByName("ann@other.test")})
        EXPECT_EQ(passwdEntry(user), "oann:x:9000:20001:-:/home:/bin/sh");

    EXPECT_FALSE(isUsable(findUserByName("bea@other.test")));
    const ADObject placeholder = findUserByName("bea@other.test", defaultOps, ForeignUser::create);
    EXPECT_TRUE(isUsable(placeholder));
    EXPECT_EQ(passwdEntry(placeholder), "");
}

}  // namespace
}  // namespace zorv
