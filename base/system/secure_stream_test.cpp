#include "base/system/secure_stream.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"

namespace zorv {
namespace {

namespace fs = std::filesystem;

TEST(SecureStream, WritesWhatNobodyElsePrepared) {
    {
        secure_ofstream stream("/srv/list", 0640, WriteMode::create);
        stream << "one\n" << std::flush;
        EXPECT_TRUE(stream);
    }
    secure_ofstream("/srv/list", 0640, WriteMode::append) << "two\n";
    EXPECT_EQ(readFile("/srv/list"), "one\ntwo\n");
    EXPECT_EQ(fs::status("/srv/list").permissions(), fs::perms(0640));

    EXPECT_THROW(secure_ofstream("/srv/list", 0640, WriteMode::create), FileSecurityException);
    fs::create_symlink("list", "/srv/link");
    EXPECT_THROW(secure_ofstream("/srv/link", 0640, WriteMode::append), FileSecurityException);
}

TEST(SecureStream, CopiesInPlaceOfALink) {
    secure_ofstream("/srv/source", 0600, WriteMode::replace) << "content";
    std::ofstream("/srv/victim") << "kept";
    fs::create_symlink("victim", "/srv/target");
    secureCopyFile("/srv/source", "/srv/target");
    EXPECT_EQ(readFile("/srv/target"), "content");
    EXPECT_EQ(fs::symlink_status("/srv/target").permissions(), fs::perms(0600));
    EXPECT_EQ(readFile("/srv/victim"), "kept");

    fs::permissions("/srv/source", fs::perms(0666));
    EXPECT_THROW(secureCopyFile("/srv/source", "/srv/target"), FileSecurityException);
}

TEST(SecureStream, GivesACopyNoSetIdBitsOfAnotherOwner) {
    std::ofstream("/srv/of-daemon") << "content";
    if (chown("/srv/of-daemon", 1, 1) != 0) GTEST_SKIP() << "this host has only one user";
    fs::permissions("/srv/of-daemon", fs::perms(06755));
    secureCopyFile("/srv/of-daemon", "/srv/of-root");
    EXPECT_EQ(fs::status("/srv/of-root").permissions(), fs::perms(0755));
}

}  // namespace
}  // namespace zorv
