#include "base/kerberos/renewal_keytab.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/kerberos/slots.h"
#include "base/kerberos/test_keytab.h"

namespace zorv {
namespace {

namespace fs = std::filesystem;
using testing::UnorderedElementsAre;

constexpr const char* FOLDER = "/var/velmorix/renewal";

ADObject makeUser(const std::string& name, const std::string& uid) {
    ADObject user("CN=" + name + ",DC=corp,DC=test");
    user["_UnixName"] = name;
    user["sAMAccountName"] = name;
    user["_Uid"] = uid;
    user["_Gid"] = "2000";
    return user;
}

class RenewalKeytabs : public testing::Test {
protected:
    // 1001 is ann, 1002 is bob, of 1003 the directory says nothing, and there is nobody else.
    RenewalKeytabs() {
        fs::remove_all(FOLDER);
        findUserSlot().fill([](const std::string& name) -> std::optional<ADObject> {
            return name == "ann" || name == "bob" ? makeUser(name, "1001") : ADObject(nullptr);
        });
        findUserByUidSlot().fill([](uid_t uid) -> std::optional<ADObject> {
            if (uid == 1001) return makeUser("ann", "1001");
            if (uid == 1002) return makeUser("bob", "1002");
            if (uid == 1003) return std::nullopt;
            return ADObject(nullptr);
        });
        Props().setValueList("krb5.cache.infinite.renewal.batch.users", {"ann"});
    }
    ~RenewalKeytabs() override {
        findUserSlot().fill({});
        findUserByUidSlot().fill({});
    }
};

TEST_F(RenewalKeytabs, GoWithTheirUsers) {
    fs::create_directories(FOLDER);
    for (const char* name : {"keytab_1001", "keytab_1002", "keytab_1003", "keytab_1004", "keytab_",
                             "keytab_12ab", "other"})
        writeFile(std::string(FOLDER) + "/" + name, "x");
    CleanUnusedInfiniteRenewalUserKeytab();
    std::vector<std::string> left;
    for (const auto& file : fs::directory_iterator(FOLDER)) left.push_back(file.path().filename());
    EXPECT_THAT(left, UnorderedElementsAre("keytab_1001", "keytab_1003", "keytab_", "keytab_12ab",
                                           "other"));
    fs::remove_all(FOLDER);
    CleanUnusedInfiniteRenewalUserKeytab();
}

TEST_F(RenewalKeytabs, LieInAFolderOfRoot) {
    const KerberosContext context;
    const auto expectFolder = [] {
        struct stat status {};
        ASSERT_EQ(stat(FOLDER, &status), 0);
        EXPECT_EQ(status.st_mode, S_IFDIR | 0600u);
        EXPECT_EQ(status.st_uid, 0u);
    };
    EXPECT_THROW(WriteInfiniteRenewalUserKeytab(context, "nobody", "x"), BaseException);
    expectFolder();
    ASSERT_EQ(chown(FOLDER, 100, 100), 0);
    ASSERT_EQ(chmod(FOLDER, 0755), 0);
    EXPECT_THROW(WriteInfiniteRenewalUserKeytab(context, "nobody", "x"), BaseException);
    expectFolder();
}

}  // namespace
}  // namespace zorv
