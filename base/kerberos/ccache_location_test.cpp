#include "base/kerberos/ccache_location.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "base/foundation/files.h"
#include "base/foundation/properties.h"

namespace zorv {
namespace {

// Makes a directory with that mode and owner.
void makeFolder(const std::string& path, mode_t mode, uid_t owner = 0) {
    std::filesystem::create_directories(path);
    ASSERT_EQ(chown(path.c_str(), owner, 0), 0);
    ASSERT_EQ(chmod(path.c_str(), mode), 0);
}

TEST(CCacheLocation, IsASharedDirectory) {
    const struct {
        mode_t mode;
        uid_t owner;
        bool isValid;
    } cases[] = {{01777, 0, true}, {01777, 7, false}, {0777, 0, false}, {01775, 0, false}};
    for (const auto& c : cases) {
        makeFolder("/tmp/caches", c.mode, c.owner);
        EXPECT_EQ(IsKrb5CCacheDirValid("/tmp/caches"), c.isValid) << c.mode << " " << c.owner;
    }
    makeFolder("/tmp/caches", 01777);
    std::filesystem::create_directory_symlink("/tmp/caches", "/tmp/link");
    EXPECT_FALSE(IsKrb5CCacheDirValid("/tmp/link"));
    EXPECT_FALSE(IsKrb5CCacheDirValid("/tmp/none"));
}

TEST(CCacheLocation, IsASocketThatOnlyRootCanReplace) {
    const struct {
        const char* path;
        mode_t mode;
        uid_t owner;
        bool isValid;
    } cases[] = {
        {"/tmp/kcm/socket", 0755, 0, true},   {"/tmp/kcm/socket", 0775, 0, false},
        {"/tmp/kcm/socket", 0755, 7, false},  {"/tmp/kcm/", 0755, 0, false},
        {"/tmp/kcm/folder", 0755, 0, false},  {"/socket", 0755, 0, false},
        {"/tmp/none/socket", 0755, 0, false}, {"", 0755, 0, false},
    };
    makeFolder("/tmp/kcm/folder", 0755);
    for (const auto& c : cases) {
        makeFolder("/tmp/kcm", c.mode, c.owner);
        EXPECT_EQ(isKcmSocketPathValid(c.path), c.isValid) << c.path << " " << c.mode;
    }
}

TEST(CCacheLocation, IsCheckedOnDemand) {
    makeFolder("/tmp/caches", 0755);
    const std::string names =
        "quorad.krb5.ccache.dir: /tmp/caches\n"
        "krb5.conf.kcm.socket.path: /tmp/caches/\n"
        "krb5.cache.type: KCM\n";
    Props().loadText(names);
    EXPECT_EQ(configuredCCacheType(), CCacheType::kcm);
    EXPECT_EQ(configuredCCacheDir(), "/tmp/caches");
    EXPECT_EQ(configuredKcmSocket(), "/tmp/caches/");
    Props().loadText(
        "quorad.krb5.ccache.dir.secure.usable.check: true\n"
        "krb5.conf.kcm.socket.path.secure.usable.check: true\n"
        "krb5.cache.type: kcm\n");
    EXPECT_EQ(configuredCCacheType(), CCacheType::file);
    EXPECT_EQ(configuredCCacheDir(), "");
    EXPECT_EQ(configuredKcmSocket(), "");
}

}  // namespace
}  // namespace zorv
