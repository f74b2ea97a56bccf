#include "base/kerberos/kdc_servers.h"

#include <gmock/gmock.h>
#include <krb5.h>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"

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

}  // namespace
}  // namespace zorv
