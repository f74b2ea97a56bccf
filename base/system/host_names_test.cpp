/*
 * Changes the real host name, /etc/hosts and the stored settings, so it needs root and a system
 * that it may alter. The steps build on each other within each test.
 */
#include "base/system/host_names.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "base/foundation/exception.h"
#include "base/foundation/setting.h"

namespace zorv {
namespace {

void setHostName(const std::string& name) { ASSERT_EQ(sethostname(name.data(), name.size()), 0); }

TEST(HostNames, ComeFromTheSystem) {
    setHostName("Web01");
    EXPECT_EQ(shortLocalHostName(), "web01");
    // Nothing resolves the name yet, so the host name itself is the answer.
    EXPECT_EQ(fullLocalHostName(), "web01");
    std::ofstream("/etc/hosts") << "127.0.1.1 Web01.Example.COM Web01\n";
    EXPECT_EQ(fullLocalHostName(), "web01.example.com");
    setHostName("Web02.Example.COM");
    EXPECT_EQ(shortLocalHostName(), "web02");
    EXPECT_EQ(fullLocalHostName(), "web02.example.com");
}

TEST(HostNames, ComeFromTheJoin) {
    // Empty values stand for a host that is not joined and has no stored NetBIOS name.
    saveSetting("host", "", SettingAccess::open);
    saveSetting("prew2k.host", "", SettingAccess::open);
    EXPECT_THROW(joinedHostName(), IOException);
    EXPECT_THROW(machineAccountName(), IOException);

    saveSetting("host", "Srv7.corp.example", SettingAccess::open);
    EXPECT_EQ(joinedHostName(), "srv7.corp.example");
    EXPECT_EQ(shortJoinedHostName(), "srv7");
    // As root, this call also saves the name, which the next line reads back.
    EXPECT_EQ(preWin2kHostName(), "srv7");
    EXPECT_EQ(loadSetting("prew2k.host"), "srv7");

    saveSetting("prew2k.host", "SRV7-NB", SettingAccess::open);
    EXPECT_EQ(preWin2kHostName(), "SRV7-NB");
    EXPECT_EQ(machineAccountName(), "srv7-nb$");

    // The stored NetBIOS name is still there, but this function doesn't look at it.
    saveSetting("host", "srv7", SettingAccess::open);
    EXPECT_EQ(shortJoinedHostName(), "");
}

}  // namespace
}  // namespace zorv
