#include "base/system/account_files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <fstream>

#include "base/foundation/exception.h"
#include "base/foundation/text.h"

namespace zorv {
namespace {

using testing::ElementsAre;

constexpr const char* PASSWD =
    "root:x:0:0:root:/root:/bin/bash\n"
    "#old:x:1001:1001::/home/old:/bin/sh\n"
    "\n"
    "dave:x:1001:100:Dave D,,,:/home/dave:/bin/sh\n"
    "  erin:x:1002:100::/home/erin:\n"
    "short:x:1003:100\n"
    "tooshort:x:1004\n"
    "letters:x:10x:100::/:/bin/sh\n"
    "wide:x:4294967296:100::/:/bin/sh\n"
    "last:x:1005:100::/home/last:/bin/sh";

constexpr const char* GROUP =
    "root:x:0:\n"
    "users:x:100:\n"
    "staff:x:50:dave,erin\n"
    "ops:x:60: dave, ,erin , ,frank\n"
    "again:x:50:dave\n"
    "bare:x:70\n";

class AccountFiles : public testing::Test {
protected:
    AccountFiles() {
        std::ofstream("/etc/passwd") << PASSWD;
        std::ofstream("/etc/group") << GROUP;
    }
};

// What the C library finds in the same files.
std::string getent(const std::string& query) {
    FILE* answer = popen(("getent -s files " + query).c_str(), "re");
    std::string text;
    for (int c; (c = getc(answer)) != EOF;) text += static_cast<char>(c);
    pclose(answer);
    return text;
}

std::string lineOf(const PasswdEntry& user) {
    return VS("%s:%s:%u:%u:%s:%s:%s\n", user.name.c_str(), user.password.c_str(), user.uid,
              user.gid, user.gecos.c_str(), user.home.c_str(), user.shell.c_str());
}

std::string lineOf(const GroupEntry& group) {
    return VS("%s:%s:%u:%s\n", group.name.c_str(), group.password.c_str(), group.gid,
              joinStrings(group.members, ",").c_str());
}

TEST_F(AccountFiles, ReadAsTheSystemReadsThem) {
    for (const char* name : {"root", "dave", "erin", "short", "tooshort", "letters", "last", "old",
                             "#old", "nobody"}) {
        const auto user = localGetpwnam(name);
        EXPECT_EQ(user ? lineOf(*user) : "", getent(VS("passwd '%s'", name))) << name;
    }
    for (uid_t uid : {0, 1001, 1002, 1003, 1004, 1005, 7}) {
        const auto name = localUserNameByUid(uid);
        EXPECT_EQ(name.value_or(""), substringBefore(getent(VS("passwd %u", uid)), ":")) << uid;
    }
    for (const char* name : {"root", "users", "staff", "ops", "bare", "none"}) {
        const auto group = localGetgrnam(name);
        EXPECT_EQ(group ? lineOf(*group) : "", getent(VS("group %s", name))) << name;
    }
    for (gid_t gid : {0, 50, 70, 80}) {
        const auto name = localGroupNameByGid(gid);
        EXPECT_EQ(name.value_or(""), substringBefore(getent(VS("group %u", gid)), ":")) << gid;
    }
    EXPECT_THAT(localGetgrnam("ops")->members, ElementsAre("dave", "erin ", "frank"));
}

TEST_F(AccountFiles, TellTheGroupsOfAUser) {
    EXPECT_THAT(localGroupsOfUser("dave", 100), ElementsAre(100, 50, 60));
    EXPECT_THAT(localGroupsOfUser("erin", 50), ElementsAre(50));
    EXPECT_THAT(localGroupsOfUser("nobody", 5), ElementsAre(5));
}

// "+" must never be found as a user with root's number.
TEST_F(AccountFiles, KeepOtherSourcesApartFromAccounts) {
    std::ofstream("/tmp/passwd") << "+::::::\n-@guests\nzoe:x:1:2::/:\n+10:x:10x:::\n";
    AccountFile file = openPasswdFile("/tmp/passwd");
    std::vector<std::string> lines;
    while (const auto entry = nextPasswdEntry(file)) lines.push_back(lineOf(*entry));
    EXPECT_THAT(lines, ElementsAre("+::0:0:::\n", "-@guests::0:0:::\n", "zoe:x:1:2::/:\n"));

    std::filesystem::copy_file("/tmp/passwd", "/etc/passwd",
                               std::filesystem::copy_options::overwrite_existing);
    EXPECT_FALSE(localGetpwnam("+"));
    EXPECT_FALSE(localUserNameByUid(0));
}

TEST_F(AccountFiles, AreSearchedByNumber) {
    EXPECT_EQ(getpwuidLocal(1001)->home, "/home/dave");
    EXPECT_THAT(getgrgidLocal(50)->members, ElementsAre("dave", "erin"));
    EXPECT_FALSE(getpwuidLocal(7));

    static bool wasInside = false;
    setExceptionRecorder([](const ExceptionRecord&) { wasInside = insideLocalLookup(); });
    std::filesystem::remove("/etc/group");
    EXPECT_THROW(getgrgidLocal(50), SystemException);
    EXPECT_TRUE(wasInside);
    EXPECT_FALSE(insideLocalLookup());
}

TEST_F(AccountFiles, ThatAreMissingAreNoEmptyOnes) {
    std::filesystem::remove("/etc/group");
    EXPECT_THROW(localGroupNameByGid(0), SystemException);
    EXPECT_THROW(localGroupsOfUser("dave", 100), SystemException);
}

}  // namespace
}  // namespace zorv
