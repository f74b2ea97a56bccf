/*
 * Packs a text, unpacks it again, and then checks that bad sources give the right error and leave
 * the earlier target untouched.
 */
#include "base/system/gunzip.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "base/foundation/log_file.h"

namespace zorv {
namespace {

std::string contentOf(const std::string& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

TEST(Gunzip, BringsTheContentBackWholeOrNotAtAll) {
    std::string content;
    // Gives about 165000 characters, so unpacking takes several blocks of 16384. The largest
    // square, 399960001, still fits an int.
    for (int i = 0; i < 20000; ++i) content += std::to_string(i * i);
    std::ofstream("/tmp/plain") << content;
    ASSERT_EQ(gzipFile("/tmp/plain", "/tmp/packed"), 0);
    EXPECT_EQ(gunzipFile("/tmp/packed", "/tmp/unpacked"), 0);
    EXPECT_EQ(contentOf("/tmp/unpacked"), content);

    const auto size = std::filesystem::file_size("/tmp/packed");
    // Copied before the original is cut in half, so that one file is damaged inside and the other
    // ends early.
    std::filesystem::copy_file("/tmp/packed", "/tmp/damaged");
    std::fstream("/tmp/damaged", std::ios::in | std::ios::out).seekp(size / 2) << "damage";
    std::filesystem::resize_file("/tmp/packed", size / 2);
    EXPECT_EQ(gunzipFile("/tmp/packed", "/tmp/unpacked"), EBADMSG);
    EXPECT_EQ(gunzipFile("/tmp/damaged", "/tmp/unpacked"), EBADMSG);
    EXPECT_EQ(gunzipFile("/tmp/none", "/tmp/unpacked"), ENOENT);
    // A directory can be opened for reading; it is the read that fails.
    EXPECT_EQ(gunzipFile("/tmp", "/tmp/unpacked"), EISDIR);
    EXPECT_EQ(contentOf("/tmp/unpacked"), content);
}

}  // namespace
}  // namespace zorv
