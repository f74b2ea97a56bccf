#include "base/ldap/security_layer.h"

#include <gtest/gtest.h>

#include "base/foundation/properties.h"

namespace zorv {

TEST(SecurityLayer, IsWhatTheConfigurationSays) {
    EXPECT_EQ(configuredSecurityLayer(), SecurityLayer::allowed);
    const struct {
        const char* text;
        SecurityLayer layer;
    } cases[] = {
        {"signonly", SecurityLayer::signOnly}, {"REQUIRED", SecurityLayer::required},
        {"Disabled", SecurityLayer::disabled}, {"encrypt", SecurityLayer::allowed},
        {"", SecurityLayer::allowed},
    };
    for (const auto& c : cases) {
        Props().setProperty("quorad.ldap.packet.encrypt", c.text);
        EXPECT_EQ(configuredSecurityLayer(), c.layer) << c.text;
    }
    Props().deleteProperty("quorad.ldap.packet.encrypt");
}

}  // namespace zorv
