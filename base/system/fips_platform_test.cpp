#include "base/system/fips_platform.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace zorv {
namespace {

TEST(FipsPlatform, DependsOnTheSystem) {
    EXPECT_FALSE(isFipsPlatform()) << "Debian";
    // It is a link to a file of the machine itself.
    std::filesystem::remove("/etc/os-release");
    std::ofstream("/etc/os-release") << "NAME=\"Red Hat Enterprise Linux\"\nVERSION_ID=\"9.2\"\n";
    std::ofstream("/etc/redhat-release") << "Red Hat Enterprise Linux release 9.2 (Plow)\n";
    EXPECT_TRUE(isFipsPlatform());
}

}  // namespace
}  // namespace zorv
