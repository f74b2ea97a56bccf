#include "base/kerberos/kcm.h"

#include <gmock/gmock.h>

#include "base/foundation/files.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/context.h"
#include "base/kerberos/test_kcm.h"

namespace zorv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(Kcm, TellsAndChangesOwners) {
    const KerberosContext context;
    EXPECT_THAT(listKcmCaches(context), IsEmpty());
    EXPECT_THROW(kcmCacheOwner(context, "1000"), SystemException);

    TestKcm kcm;
    const KerberosPrincipal ann = parsePrincipal(context, "ann@CORP.TEST");
    for (const char* name : {"KCM:1000", "KCM:2000:x"})
        ASSERT_EQ(krb5_cc_initialize(context, resolveCCache(context, name), ann), 0);
    EXPECT_THAT(listKcmCaches(context), ElementsAre("1000", "2000:x"));

    changeKcmCacheOwner(context, "2000:x", 2000, 100);
    EXPECT_EQ(kcmCacheOwner(context, "2000:x"), 2000u);
    EXPECT_EQ(kcm.caches()["2000:x"].gid, 100u);
    EXPECT_THROW(kcmCacheOwner(context, "none"), KerberosException);
}

TEST(Kcm, MustMakeSense) {
    writeFile("/etc/krb5.conf", "[kcm]\n  socket_timeout = 1\n");
    const KerberosContext context;
    TestKcm kcm;
    using namespace std::string_literals;
    const std::string done(4, '\0');
    // Silence, half a code, half an identifier, a name that doesn't end.
    for (const std::string& reply : {""s, "\0\0"s, done + "0000", done + std::string(16, 'x')}) {
        kcm.script(reply);
        EXPECT_THROW(listKcmCaches(context), ZORVException) << reply.size();
    }
    kcm.script(done + "owner");
    EXPECT_EQ(kcmCacheOwner(context, "1000"), 0x6f776e65u);
    kcm.script(done + "own");
    EXPECT_THROW(kcmCacheOwner(context, "1000"), ZORVException);
}

TEST(Kcm, MustBeRoots) {
    const KerberosContext context;
    const TestKcm kcm(1000);
    EXPECT_THROW(listKcmCaches(context), SystemException);
}

}  // namespace
}  // namespace zorv
