#include "base/trusts/trust_object.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/dns/test_daemon.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/properties.h"
#include "base/trusts/forest_trust_info.h"

namespace zorv {
namespace {

TEST(TrustObjects, AreSkippedForTheirKind) {
    std::ofstream("/etc/resolv.conf") << "nameserver 127.0.0.99\n";
    setJoinedDomain(JoinedDomain{.domain = "CORP.TEST"});
    Props().loadText("pam.ntlm.auth.domains: listed.test, eu.corp.test\n");
    const TrustObjects forest = {{.info = {.name = "EU.CORP.TEST"}, .isDomainObject = true}};
    constexpr char OURS[] = "CN=x,DC=corp,DC=test", THEIRS[] = "CN=x,DC=eu,DC=corp,DC=test";
    constexpr auto twoWay = TrustDirection::twoWay;
    using enum TrustType;
    using enum TrustVerdict;
    const struct {
        DomainInfo trust;
        TrustVerdict verdict;
    } cases[] = {
        {{OURS, "LISTED.TEST", {}, 0, twoWay, uplevel}, keep},
        {{OURS, "LISTED.TEST", {}, 0, twoWay, mit}, keep},
        {{OURS, "LISTED.TEST", {}, 0, twoWay, downlevel}, skip},
        {{OURS, "LISTED.TEST", {}, 0, TrustDirection::disabled, uplevel}, skip},
        {{THEIRS, "LISTED.TEST", {}, TRUST_QUARANTINED, twoWay, uplevel}, skip},
        {{THEIRS, "LISTED.TEST", {}, TRUST_FOREST_TRANSITIVE, twoWay, uplevel}, keep},
        {{THEIRS, "LISTED.TEST", {}, TRUST_WITHIN_FOREST, twoWay, uplevel}, keep},
        {{OURS, "EU.CORP.TEST", {}, TRUST_WITHIN_FOREST, twoWay, uplevel}, skip},
        {{OURS, "UNLISTED.TEST", {}, 0, twoWay, uplevel}, couldNotAsk},
    };
    for (const auto& c : cases)
        EXPECT_EQ(skipDomainOrTrust(c.trust, forest), c.verdict) << "case " << &c - cases;
}

TEST(TrustObjects, OfAnotherForestCannotClaimToBeOurs) {
    const TrustObjects ours = {{.info = {.name = "CORP.TEST"}, .isDomainObject = true},
                               {.info = {.name = "OTHER.TEST"}}};
    TrustObjects theirs = {{.info = {"CN=evil.test,CN=System,DC=Corp,DC=test", "EVIL.TEST"}},
                           {.info = {"CN=corp.test,CN=System,DC=other,DC=test", "CORP.TEST"}}};
    dropForgedObjects(theirs, ours);
    ASSERT_EQ(theirs.size(), 1u);
    EXPECT_EQ(theirs[0].info.name, "CORP.TEST");
}

TEST(ForestTrustInfo, HasTheTopLevelNamesOrNothing) {
    const std::string blob = outputOf(R"(/usr/bin/python3 - <<'END'
import sys
from samba.dcerpc import drsblobs
from samba.ndr import ndr_pack
def record(kind, name):
    text, armor = drsblobs.ForestTrustString(), drsblobs.ForestTrustInfoRecordArmor()
    text.string = name
    armor.record.type = kind
    armor.record.data = text
    return armor
info = drsblobs.ForestTrustInfo()
info.version, info.count = 1, 3
info.records = [record(0, "other.test"), record(1, "excluded.test"), record(0, "Example.org")]
sys.stdout.buffer.write(ndr_pack(info))
END
)");
    EXPECT_EQ(TrustForestTrustInfo(blob).dump(),
              "\nmsDS-TrustForestTrustInfo: : number of ALTUPN suffixes = 2\n"
              "\tother.test\n\tExample.org\n");
    constexpr size_t HEADER_SIZE = 8;
    EXPECT_THROW(TrustForestTrustInfo(blob.substr(0, HEADER_SIZE - 1)), BadDataException);
    for (size_t size = HEADER_SIZE; size < blob.size(); ++size)
        EXPECT_THAT(TrustForestTrustInfo(blob.substr(0, size)).suffixes(), testing::IsEmpty());
}

}  // namespace
}  // namespace zorv
