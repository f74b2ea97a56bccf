#include "base/foundation/selinux.h"

#include <gtest/gtest.h>
#include <selinux/selinux.h>

#include <filesystem>
#include <fstream>

#include "base/foundation/files.h"

using namespace zorv;

namespace {

bool enabled = true;

std::string labelOf(const std::string& path) {
    char* context = nullptr;
    if (getfilecon(path.c_str(), &context) < 0) return "none";
    const std::string label = context;
    freecon(context);
    return label;
}

}  // namespace

// Takes the library's place: files carry labels on any kernel, only the answer here would be no.
extern "C" __attribute__((visibility("default"))) int is_selinux_enabled() { return enabled; }

TEST(SELinuxLabels, FollowThePolicyOfThePath) {
    const std::string folder = "/tmp/labels/";
    std::filesystem::create_directories(folder);
    std::filesystem::create_directories("/etc/selinux/test/contexts/files");
    std::ofstream("/etc/selinux/config") << "SELINUX=enforcing\nSELINUXTYPE=test\n";
    std::ofstream("/etc/selinux/test/contexts/files/file_contexts")
        << "/tmp/labels/keys.* -- system_u:object_r:keytab_t:s0\n";

    for (const char* name : {"new", "other"}) {
        std::ofstream(folder + name) << "content";
        ASSERT_EQ(setfilecon((folder + name).c_str(), "system_u:object_r:tmp_t:s0"), 0);
    }
    renameFile(folder + "new", folder + "keys");
    EXPECT_EQ(labelOf(folder + "keys"), "system_u:object_r:keytab_t:s0");

    RestoreFileSELinuxLabel(folder + "other");
    EXPECT_EQ(labelOf(folder + "other"), "system_u:object_r:tmp_t:s0");
    RestoreFileSELinuxLabel(folder + "absent");

    writeFile(folder + "keys", "changed");
    EXPECT_EQ(labelOf(folder + "keys"), "system_u:object_r:keytab_t:s0");

    AdjustSELinuxLabelType(folder + "keys", "etc_t");
    EXPECT_EQ(labelOf(folder + "keys"), "system_u:object_r:etc_t:s0");
    AdjustSELinuxLabelType(folder + "absent", "etc_t");

    enabled = false;
    renameFile(folder + "other", folder + "keys2");
    EXPECT_EQ(labelOf(folder + "keys2"), "system_u:object_r:tmp_t:s0");
}
