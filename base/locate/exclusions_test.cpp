#include "base/locate/exclusions.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/locate/kset.h"

namespace zorv {
namespace {

// Reads a configuration that has nothing but these lines.
void configure(const std::string& lines) {
    for (const char* prefix : {"quorad", "dns"})
        for (const auto& [key, value] : Props().getMap(prefix)) Props().deleteProperty(key);
    Props().loadText(lines);
}

TEST(Exclusions, ReachOnlyWantedDomains) {
    saveSetting("domain", "Corp.Test", SettingAccess::open);
    const struct {
        const char *configuration, *domain;
        bool blocked;
    } cases[] = {
        {"", "other.test", false},
        {"quorad.excluded.domains: *.test\n", "corp.test", false},
        {"quorad.excluded.domains: O*.test\n", "other.test", true},
        {"quorad.ldap.trust.excluded.domains: *.test\n", "other.test", true},
        {"quorad.ldap.trust.excluded.domains: *.test\nquorad.excluded.domains: a.test\n",
         "other.test", false},
        {"quorad.included.domains: *.corp.test\n", "EU.Corp.Test", false},
        {"quorad.included.domains: *.corp.test\n", "other.test", true},
        {"quorad.ldap.trust.local.domain.only: true\n", "eu.corp.test", true},
        {"quorad.ldap.trust.local.domain.only: true\n", "CORP.TEST", false},
    };
    for (const auto& c : cases) {
        configure(c.configuration);
        EXPECT_EQ(isDomainBlocked(c.domain), c.blocked) << c.configuration << c.domain;
    }
}

TEST(Exclusions, ReachOnlyListedControllers) {
    std::ofstream("/etc/hosts") << "10.0.0.1 dc1.corp.test dc1 old\n10.0.0.2 dc2.corp.test dc2\n";
    const struct {
        const char *configuration, *dc;
        ServiceType service;
        bool blocked;
    } cases[] = {
        {"", "dc1.corp.test", ServiceType::ldap, false},
        {"dns.block: dc?.CORP.test\n", "DC1.corp.test", ServiceType::ldap, true},
        {"dns.dc.corp.test: DC1.corp.test\n", "dc1.corp.test", ServiceType::ldap, false},
        {"dns.dc.corp.test: old\n", "dc1.corp.test", ServiceType::ldap, false},
        {"dns.dc.corp.test: old\n", "dc2.corp.test", ServiceType::kdc, true},
        {"dns.dc.corp.test: old\n", "dc2.corp.test", ServiceType::gc, false},
        {"dns.gc.corp.test: old\n", "dc2.corp.test", ServiceType::gc, true},
    };
    for (const auto& c : cases) {
        configure(c.configuration);
        EXPECT_EQ(isDCBlocked(c.dc, "Corp.Test", c.service), c.blocked) << c.configuration << c.dc;
    }
}

TEST(Favorites, AreReadAsOtherProgramsWriteThem) {
    configure("");
    const auto favorite = [](const char* setting, ServiceType service, bool writable) {
        saveSetting("dc.corp.test", setting, SettingAccess::open);
        return getDCFromKset("", service, writable);
    };
    saveSetting("domain", "corp.test", SettingAccess::open);
    EXPECT_EQ(favorite("dc1", ServiceType::ntp, true), "dc1");
    constexpr char LIST[] = "LDAP:a,b\ngc:c,\nKDC:d\nSMB:e:445,f\nTELNET:g,g\nNTP:,h\n";
    const struct {
        ServiceType service;
        const char *any, *writable;
    } cases[] = {
        {ServiceType::ldap, "a", "b"}, {ServiceType::gc, "c", ""},   {ServiceType::kdc, "", ""},
        {ServiceType::smb, "", ""},    {ServiceType::ntp, "h", "h"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(favorite(LIST, c.service, false), c.any) << serviceOf(c.service).name;
        EXPECT_EQ(favorite(LIST, c.service, true), c.writable) << serviceOf(c.service).name;
    }
}

}  // namespace
}  // namespace zorv
