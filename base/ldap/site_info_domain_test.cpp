// Against a live controller.

#include <gmock/gmock.h>

#include "base/foundation/exception.h"
#include "base/ldap/ldap_binding.h"
#include "base/ldap/site_info.h"
#include "base/ldap/udp_binding.h"

namespace zorv {

constexpr char CONTROLLER[] = "dc1.corp.test";
constexpr char SITE[] = "Default-First-Site-Name";

TEST(SiteInfoDomain, TellsWhatTheControllerIs) {
    for (const char* domain : {"", "corp.test"})
        for (const char* server : {CONTROLLER, "10.77.0.1"}) {
            const auto info =
                loadSiteInfoForDC(domain, server, Deadline::after(std::chrono::seconds(5)));
            ASSERT_TRUE(info) << domain << server;
            EXPECT_EQ(info->opCode, 23);
            EXPECT_EQ(info->forest, "corp.test");
            EXPECT_EQ(info->domain, "corp.test");
            EXPECT_EQ(info->hostName, CONTROLLER);
            EXPECT_EQ(info->nbDomain, "CORP");
            EXPECT_EQ(info->nbHostName, "DC1");
            EXPECT_EQ(info->siteName1, SITE);
            EXPECT_EQ(info->siteName2, SITE);
            EXPECT_FALSE(info->uuid.isNull());
            EXPECT_TRUE(info->isPDC() && info->isGC() && info->isLDAP() && info->isKDC() &&
                        info->isWritable() && info->isClosestSite());
            EXPECT_FALSE(info->isRODC());
        }
    EXPECT_FALSE(loadSiteInfoForDC("other.test", CONTROLLER,
                                   Deadline::after(std::chrono::milliseconds(500))));
}

TEST(SiteInfoDomain, ReadsTheRootOverBothTransports) {
    LDAPBinding tcp;
    tcp.openConnection(CONTROLLER);
    UDPBinding udp(CONTROLLER);
    for (LDAPBinding* binding : {&tcp, static_cast<LDAPBinding*>(&udp)}) {
        const ADObject root = binding->fetch({.attributes = {"defaultNamingContext"}});
        EXPECT_EQ(root.getString("defaultNamingContext"), "DC=corp,DC=test");
        EXPECT_EQ(binding->search({.attributes = {"1.1"}, .scope = Scope::base}).size(), 1);
    }
}

}  // namespace zorv
