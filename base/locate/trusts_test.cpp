#include "base/locate/trusts.h"

#include <gmock/gmock.h>

#include "base/foundation/setting.h"
#include "base/locate/slots.h"

namespace zorv {

TEST(Trusts, AreFollowedIntoTrustedForests) {
    saveSetting("domain", "corp.test", SettingAccess::open);
    std::vector<std::string> asked;
    domainTrustsSlot().fill([&](const std::string& domain, const std::vector<std::string>&) {
        asked.push_back(domain);
        ADObjectList trusts;
        for (const char* attributes : {"8", "32"}) {
            const ADObject trust("CN=x,DC=corp,DC=test");
            trust["cn"] = std::string("forest") + attributes;
            trust["trustAttributes"] = attributes;
            trusts.push_back(trust);
        }
        return trusts;
    });
    getDomains();
    EXPECT_THAT(asked, testing::ElementsAre("corp.test", "FOREST8"));
}

}  // namespace zorv
