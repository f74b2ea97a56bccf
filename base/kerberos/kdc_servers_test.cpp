#include "base/kerberos/kdc_servers.h"

#include <gmock/gmock.h>
#include <krb5.h>

#include "base/dns/test_clock.h"
#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/setting.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::Optional;

class KdcServers : public testing::Test {
protected:
    KdcServers() { writeFile("/etc/hosts", "10.1.0.1 dc1.corp.test\n10.1.0.2 dc2.corp.test\n"); }
    ~KdcServers() override { locateKdcSlot().fill({}); }
};

TEST_F(KdcServers, AreListedWithAddressAndPort) {
    EXPECT_EQ(findKdcServers("CORP.TEST", KdcService::kdc), std::nullopt);
    locateKdcSlot().fill([](const std::string&, KdcService) {
        return std::vector<KdcServer>{
            {"dc2.corp.test"}, {"gone.corp.test"}, {"dc1.corp.test", 8888}, {"10.1.0.2"}};
    });
    EXPECT_THAT(findKdcServers("CORP.TEST", KdcService::kdc),
                Optional(ElementsAre("10.1.0.2:88", "10.1.0.1:8888")));
    EXPECT_THAT(findKdcServers("CORP.TEST", KdcService::kpasswd),
                Optional(ElementsAre("10.1.0.2:464", "10.1.0.1:8888")));
}

TEST_F(KdcServers, AreMissed) {
    const std::function<std::vector<KdcServer>()> cases[] = {
        [] { return std::vector<KdcServer>(); },
        [] { return std::vector<KdcServer>{{"gone.corp.test"}}; },
        []() -> std::vector<KdcServer> { throw DNSUnavailableException("no DNS"); },
    };
    for (const auto& locate : cases) {
        locateKdcSlot().fill([&](const std::string&, KdcService) { return locate(); });
        try {
            findKdcServers("CORP.TEST", KdcService::kdc);
            ADD_FAILURE();
        } catch (const KerberosException& e) {
            EXPECT_EQ(e.rc(), KRB5_REALM_CANT_RESOLVE);
        }
    }
}

TEST_F(KdcServers, AreReportedForTheirClockOnlyWhenAnotherAcceptsOurs) {
    saveSetting("domain", "corp.test", SettingAccess::open);
    const krb5_error_code skewed = KRB5KRB_AP_ERR_SKEW;
    const struct {
        const char* name;
        krb5_error_code other, result;
        std::vector<std::string> reported;
    } cases[] = {
        {"their clock", 0, 0, {"dc1"}},
        {"our clock", skewed, skewed, {}},
        {"silent", KRB5_KDC_UNREACH, skewed, {"dc2"}},
        {"password expired", KRB5KDC_ERR_KEY_EXP, KRB5KDC_ERR_KEY_EXP, {}},
    };
    std::vector<std::string> reported;
    locateKdcSlot().fill([](const std::string&, KdcService) {
        return std::vector<KdcServer>{{"10.1.0.1", 0, "dc1"}};
    });
    kdcUnreachableSlot().fill([&](const std::string& name) { reported.push_back(name); });
    for (const bool hasOther : {true, false}) {
        locateOtherKdcSlot().fill([&](const std::string&, const std::vector<std::string>& tried) {
            EXPECT_THAT(tried, ElementsAre("dc1"));
            return hasOther ? std::vector<KdcServer>{{"10.1.0.2", 0, "dc2"}}
                            : std::vector<KdcServer>();
        });
        for (const auto& c : cases) {
            reported.clear();
            const krb5_error_code result = withKdcFailover([&]() -> krb5_error_code {
                try {
                    const auto found = findKdcServers("CORP.TEST", KdcService::kdc);
                    return found->front() == "10.1.0.1:88" ? skewed : c.other;
                } catch (const KerberosException& e) {
                    return e.rc();
                }
            });
            EXPECT_EQ(result, hasOther ? c.result : skewed) << c.name;
            EXPECT_EQ(reported, hasOther ? c.reported : std::vector<std::string>()) << c.name;
            EXPECT_EQ(isTimeWanted(), hasOther && c.other == skewed) << c.name;
        }
    }
    locateOtherKdcSlot().fill({});
    kdcUnreachableSlot().fill({});
}

}  // namespace
}  // namespace zorv
