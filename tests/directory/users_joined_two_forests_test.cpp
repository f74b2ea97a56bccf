// Users of the other forest who have a profile in our zone.
#include "base/directory/find.h"
#include "base/dns/test_daemon.h"
#include "base/users/attribute_lists.h"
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

    static std::string sidOfAnn() {
        return trim(editZones(
            R"(print(ndr_unpack(security.dom_sid, account("ann", "objectSid")["objectSid"][0])))"));
    }
};

TEST_F(ForeignUsers, AreToldFromOursWithTheSameAccountName) {
    startAgent();
    for (const char* name : {"oann", "ann@other.test", "OTHER\\ann", "other.test/Users/ann"})
        EXPECT_EQ(passwdEntryByName(name), "oann:x:9000:20001:-:/home:/bin/sh") << name;
    EXPECT_EQ(findUserByName("ann").getString("_Uid"), "10001");
}

// The other forest's administrators can write any SID there.
TEST_F(ForeignUsers, AreNotOurUsersByTheirSidHistory) {
    inDirectory(R"(
import ldb
from samba.dcerpc import security
from samba.ndr import ndr_pack
sam.add({"dn": "CN=mal,CN=Users,DC=other,DC=test", "objectClass": "user", "sAMAccountName": "mal"})
sam.modify(ldb.Message.from_dict(sam, {"dn": "CN=mal,CN=Users,DC=other,DC=test",
    "sIDHistory": ndr_pack(security.dom_sid(")" +
                    sidOfAnn() + R"("))}, ldb.FLAG_MOD_REPLACE)))",
                "DC3");
    startAgent();
    const ADObject ann = findUserByName("ann");
    EXPECT_EQ(passwdEntry(findUserByName("mal@other.test")), "");
    EXPECT_EQ(find(ann.sid(), *getUserAttributes(), defaultOps).guid(), ann.guid());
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
