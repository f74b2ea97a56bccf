#include <gtest/gtest.h>

#include <future>

#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/kerberos/context.h"
#include "base/kerberos/test_kcm.h"
#include "base/kerberos/test_ticket.h"
#include "base/kerberos/user_ccache.h"

namespace zorv {
namespace {

TEST(UserCCaches, DontWaitForThoseOfOtherUsers) {
    writeFile("/etc/krb5.conf", "[kcm]\n  socket_timeout = 1\n");
    const KerberosContext context;
    const KerberosPrincipal ann = parsePrincipal(context, "ann@CORP.TEST");
    const std::string name = "FILE:/tmp/krb5cc_1000";
    storeUserCredentials(context, name, {1000, 1000, "ann"}, *makeCreds(context, ann));
    EXPECT_EQ(getUserCCache(context, 1000), name);

    Props().setProperty("krb5.cache.type", "KCM");
    TestKcm kcm;
    kcm.script("");
    auto other = std::async(std::launch::async, [&] {
        const KerberosContext own = context.clone();
        EXPECT_THROW(getUserCCache(own, 2000), ZORVException);
    });
    kcm.waitForRequest();
    EXPECT_EQ(getUserCCache(context, 1000), name);
    EXPECT_EQ(other.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
}

}  // namespace
}  // namespace zorv
