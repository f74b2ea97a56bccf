#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/domains/joined_domain.h"
#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/foundation/test_log.h"
#include "base/zones/ext_attr_map.h"
#include "base/zones/extend.h"
#include "base/zones/name_policy.h"
#include "base/zones/slots.h"
#include "base/zones/zone_helpers.h"

using namespace zorv;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

ADObject account(const char* category, const char* name, const char* uid, const char* gid) {
    const ADObject object("CN=someone,DC=corp,DC=test");
    object["_objectCategory"] = category;
    object["_UnixName"] = name;
    object["_Uid"] = uid;
    object["_Gid"] = gid;
    return object;
}

std::string identityOf(const ADObject& object) {
    return object.getString("_UnixName") + ":" + object.getString("_Uid") + ":" +
           object.getString("_Gid");
}

}  // namespace

TEST(SquashRoot, TurnsEveryKindOfRootIntoNobody) {
    const struct {
        const char *category, *name, *uid, *gid, *becomes;
    } cases[] = {
        {"Person", "ann", "1000", "100", "ann:1000:100"},
        {"Person", "root", "1000", "100", "nobody:-2:-2"},
        {"Person", "ann", "0", "100", "nobody:-2:-2"},
        {"Person", "ann", "1000", "00", "nobody:-2:-2"},
        // Read as octal and cut to 32 bits, this is 0.
        {"Person", "ann", "040000000000", "100", "nobody:-2:-2"},
        {"Person", "wheel", "1000", "", "wheel:1000:"},
        {"Computer", "host1$", "0", "100", "nobody:-2:-2"},
        {"Group", "wheel", "", "10", "nobody::-2"},
        {"Group", "staff", "", "0", "nobody::-2"},
        {"Group", "staff", "0", "50", "staff:0:50"},
        {"LocalUser", "root", "0", "0", "root:0:0"},
    };
    for (const auto& c : cases) {
        const ADObject object = account(c.category, c.name, c.uid, c.gid);
        squashRoot(object);
        EXPECT_EQ(identityOf(object), c.becomes) << c.category << " " << c.name << " " << c.uid;
    }

    const ADObject root = account("Person", "root", "0", "0");
    Props().setProperty("nss.squash.root", "false");
    squashRoot(root);
    Props().deleteProperty("nss.squash.root");
    EXPECT_EQ(identityOf(root), "root:0:0");
}

TEST(IgnoreLists, HoldInTheDaemonAlone) {
    Props().loadText("nss.user.ignore: bin\npam.ignore.users: adm\nnss.group.ignore: tty\n");
    setJoinedDomain(JoinedDomain{.isDaemon = false});
    EXPECT_FALSE(ignoreUnixName("bin", DSObjectType_User));

    setJoinedDomain(JoinedDomain{.isDaemon = true});
    EXPECT_TRUE(ignoreUnixName("bin", DSObjectType_User));
    EXPECT_TRUE(ignoreUnixName("adm", DSObjectType_User));
    EXPECT_TRUE(ignoreUnixName("tty", DSObjectType_Group));
    EXPECT_FALSE(ignoreUnixName("Bin", DSObjectType_User));
    EXPECT_FALSE(ignoreUnixName("adm", DSObjectType_Group));
    EXPECT_FALSE(ignoreUnixName("bin", DSObjectType_Shadow));

    Props().loadText("nss.group.ignore: file:/etc/no-such-list\n");
    EXPECT_THROW(ignoreUnixName("tty", DSObjectType_Group), ConfFileException);
    setJoinedDomain(std::nullopt);
}

TEST(SanityCheck, LetsNoValueBreakAPasswdLine) {
    const ADObject user = account("Person", "ad:min", "1000", "100");
    user["_GECOS"] = "Smith\nroot::0:0";
    user["_LoginShell"] = std::string("/bin/sh\0x\r", 10);
    EXPECT_FALSE(attributeSanityCheck(user));
    EXPECT_EQ(user.getString("_UnixName"), "ad_min");
    EXPECT_EQ(user.getString("_GECOS"), "Smith_root__0_0");
    EXPECT_EQ(user.getString("_LoginShell"), "/bin/sh_x_");
    EXPECT_TRUE(attributeSanityCheck(user));
}

TEST(CheckExtendedObject, GivesNoIdentityUnchecked) {
    ADObject user = account("Person", "ann", "1000", "100");
    EXPECT_THROW(checkExtendedObject(user, defaultOps), SystemException);

    postExtendObjectSlot().fill([](ADObject&, CacheOps) {});
    for (const char* malformed : {"4294967296", "0x10", "12 monkeys", "-1"}) {
        const CapturedLog log;
        user = account("Person", "ann", malformed, "100");
        checkExtendedObject(user, defaultOps);
        EXPECT_EQ(identityOf(user), "::") << malformed;
        EXPECT_THAT(log.text(), HasSubstr("WARN  base.zonehier CN=someone"));
    }
    postExtendObjectSlot().fill({});
}

TEST(ExtAttrMap, IsInTheOrderOfItsKeys) {
    EXPECT_THAT(ExtAttrMap::aixGroupAttrs().attributeNames(),
                ElementsAre("_Admin", "_Adms", "_Dce_export", "_Efs_ks_mode", "_Efs_ks_access",
                            "_Efs_ks_algo", "_Projects", "_Registry"));
}

TEST(ExtensionObjects, LiveAsLongAsWhatTheyExtend) {
    static ObjectHelper groups("Group", "group");
    registerObjectHelper("Group", &groups);
    Props().loadText("quorad.cache.expires.group: 100\nquorad.cache.expires.extension: 1000\n");
    const auto isExpired = [](const char* dn) {
        const ADObject extension(dn);
        extension["_server"] = "dc1";
        extension.setAcquired(extension.getAcquired() - 500);
        return ExtensionObjectHelper::instance().expired(extension, defaultOps);
    };
    EXPECT_TRUE(isExpired("CN=staff,CN=Groups,CN=zone,DC=corp,DC=test"));
    EXPECT_FALSE(isExpired("CN=staff,CN=zone,DC=corp,DC=test"));
}
