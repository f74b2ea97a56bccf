// Managed local accounts, from the zones to the account files.

#include <filesystem>

#include "base/accounts/always_permitted.h"
#include "base/accounts/handler.h"
#include "base/accounts/profile_helper.h"
#include "base/dns/test_daemon.h"
#include "base/foundation/file_stamp.h"
#include "base/foundation/setting.h"
#include "base/rights/build_lock.h"
#include "base/rights/reload.h"
#include "base/schemas/test_sample_zones.h"
#include "tests/directory/sample_agent.h"
#include "tests/directory/store_editor.h"

namespace zorv {
namespace {

namespace fs = std::filesystem;
using Result = LocalAccountHandler::Result;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

constexpr char APU_LIST[] = "/etc/velmorix/share/apu.lst";
const std::string OWN_USERS = "root:x:0:0:root:/root:/bin/bash\nown:x:900:0::/tmp:/bin/sh\n";
const std::string OWN_GROUPS = "root:x:0:\nown:x:900:\n";

constexpr char ZONES[] = R"(
new_store("web")
task("web", "role-listed", "sysrights=8")
task("web", "role-rescue", "sysrights=72|visible=false")
assign("web", "by name", "role-listed", "ptype=#", local="app")
assign("web", "by group", "role-listed", "ptype=%", local="%ops")
assign("web", "to be removed", "role-listed", "ptype=#", local="former")
assign("web", "hidden", "role-rescue", "ptype=#", local="unseen")
assign("web", "always", "role-rescue", "ptype=%", local="%ops")
profile("global", "User", "app", "uid:701", "gid:700", "home:/tmp", "shell:%{shell}", "gecos:Of the world", "profileflag:1")
profile("web", "User", "app", "gecos:%{user} of the web")
profile("host", "User", "app", "uid:711")
profile("europe", "User", "batch", "uid:702", "gid:0", "home:/tmp", "shell:/bin/sh", "profileflag:1")
profile("web", "User", "batch", "profileflag:2")
profile("web", "User", "former", "profileflag:3")
profile("web", "User", "unseen", "uid:703", "gid:0", "home:/tmp", "shell:/bin/sh", "profileflag:1")
profile("web", "User", "partial", "uid:704", "gid:700", "profileflag:1")
profile("global", "Group", "ops", "gid:700", "member:root", "profileflag:1")
profile("web", "Group", "ops", "member:batch,own")
)";

class Accounts : public SampleAgentTest {
protected:
    Accounts() {
        editZones(ZONES);
        outputOf(
            "mkdir -p /tmp/original && cp -an /etc/passwd /etc/shadow /etc/group /etc/gshadow "
            "/tmp/original");
        fs::remove_all("/opt/velmora/etc");
    }
    ~Accounts() override {
        stopAgent();
        restoreFiles();
    }

    // The controller's programs have a copy of /etc of their own.
    static void restoreFiles() { outputOf("cp -a /tmp/original/* /etc"); }
    void startManaging(const std::string& configuration = "") {
        startAgent("web");
        ASSERT_NE(sam::loadSamAndReload(), sam::LoadResult::failed);
        writeFile(PASSWD_PATH, OWN_USERS + "former:x:901:0::/tmp:/bin/sh\n");
        writeFile(SHADOW_PATH, "root:*:1::::::\nown:HASH:1::::::\nformer:*:1::::::\n");
        writeFile(GROUP_PATH, OWN_GROUPS);
        writeFile("/etc/gshadow", "root:*::\nown:!::\n");
        configure("quorad.local.account.manage: true\n" + configuration);
    }
    static void setReadable(const std::string& dn, bool readable) {
        applyLdif("dn: " + dn +
                  "\nchangetype: modify\nreplace: nTSecurityDescriptor\nnTSecurityDescriptor: D:" +
                  (readable ? "" : "(D;CI;RPLCLORC;;;" + loadSetting("hostsid") + ")") +
                  "(A;CI;GA;;;SY)(A;CI;GR;;;AU)");
    }
    static Result reload(bool force = false) {
        return LocalAccountHandler::instance().reload(force);
    }

    ShiftedClock m_clock;
    Tripwire m_tripwire;
};

TEST_F(Accounts, AreWrittenAsTheZonesSay) {
    // The command can take the locks, and finds all files written.
    writeFile("/usr/local/bin/notify",
              "#!/bin/sh\nusermod -p SET app && echo \"$* $(getent group ops)\" >/tmp/run && mv "
              "/tmp/run /tmp/told\n",
              0755);
    startManaging("quorad.local.account.notification.cli: /usr/local/bin/notify");
    EXPECT_EQ(readFile(APU_LIST), "+::::::\n");
    outputOf("mkdir -p /opt/velmora/etc && touch /opt/velmora/etc/velmorta_version");
    sam::loadSamAndReload();

    outputOf("until [ -e /tmp/told ]; do sleep 0.02; done");
    EXPECT_EQ(readFile("/tmp/told"),
              "-c \"host1$\" -z \"CN=web,OU=Zones,DC=corp,DC=test\" -n app -l batch -r former "
              "ops:x:700:batch,own\n");
    EXPECT_EQ(
        readFile(PASSWD_PATH),
        OWN_USERS + "app:x:711:700:app of the web:/tmp:/bin/bash\nbatch:x:702:0::/tmp:/bin/sh\n");
    EXPECT_THAT(readFile(SHADOW_PATH),
                testing::AllOf(HasSubstr("\napp:SET:"), EndsWith("\nbatch:!:::::::\n")));
    EXPECT_EQ(outputOf("pwck -r && grpck -r && getent passwd 711 | cut -d: -f1"), "app\n");
    EXPECT_EQ(readFile(APU_LIST), "app::::::\nbatch::::::\nown::::::\n");
    EXPECT_TRUE(InitAlwaysPermitLoginUsersFile());
    EXPECT_NE(readFile(APU_LIST), "+::::::\n");

    const auto stamps = [] {
        return std::vector{stampOf(PASSWD_PATH), stampOf(SHADOW_PATH), stampOf(GROUP_PATH)};
    };
    const auto before = stamps();
    EXPECT_EQ(reload(), Result::done);
    EXPECT_EQ(reload(true), Result::done);
    EXPECT_TRUE(stamps() == before);

    // The change bears a time before that of the last reload, and meets another program's lock.
    configure("quorad.local.account.notification.cli:");
    editZones(R"(profile("host", "User", "app", "uid:711", "profileflag:2"))");
    writeFile("/etc/ptmp", "");
    EXPECT_EQ(reload(), Result::locked);
    fs::remove("/etc/ptmp");
    m_clock.advance(std::chrono::seconds(6));
    awaitBackgroundWork();
    EXPECT_THAT(readFile(SHADOW_PATH), HasSubstr("\napp:!SET:"));
}

TEST_F(Accounts, AreReadAnewWhenDeclaredExpired) {
    startManaging();
    ASSERT_EQ(reload(), Result::done);
    // The container doesn't tell of this change, by which the group inherits its members.
    editZones(R"(replace("CN=ops,CN=LocalGroups," + zone_dn("web"), "keywords", ["login:ops"]))");
    EXPECT_EQ(reload(), Result::done);
    EXPECT_THAT(readFile(GROUP_PATH), EndsWith("ops:x:700:batch,own\n"));

    m_clock.advance(std::chrono::seconds(2));
    SetAllLocalAcctExpired(wallSeconds());
    EXPECT_EQ(reload(), Result::done);
    EXPECT_THAT(readFile(GROUP_PATH), EndsWith("ops:x:700:root\n"));
    SetAllLocalAcctExpired(0);
}

TEST_F(Accounts, AreRetriedLessOftenWhileAFaultLasts) {
    startManaging("quorad.local.account.update.interval: 300");
    const auto isWrittenAfter = [&](int seconds) {
        m_clock.advance(std::chrono::seconds(seconds));
        awaitBackgroundWork();
        return readFile(PASSWD_PATH).find("\napp:") != std::string::npos;
    };
    fs::rename(GROUP_PATH, "/etc/group.away");
    EXPECT_EQ(reload(), Result::failed);
    EXPECT_FALSE(isWrittenAfter(301));
    fs::rename("/etc/group.away", GROUP_PATH);
    EXPECT_FALSE(isWrittenAfter(301));
    EXPECT_TRUE(isWrittenAfter(301));
}

TEST_F(Accounts, AreNotRemovedByRolesThatMayBeOutOfDate) {
    startManaging("quorad.local.account.manage.strict: true");
    outputOf("useradd -r -u 902 -g 0 -p HASH solo");
    editZones(R"(
profile("web", "User", "solo", "uid:902", "gid:0", "home:/tmp", "shell:/bin/sh", "profileflag:1")
assign("web", "newcomer", "role-listed", "ptype=#", local="solo"); touch("web"))");
    {
        const sam::BuildLock lock = sam::BuildLock::acquire(Deadline::never());
        EXPECT_EQ(sam::loadSamAndReload(), sam::LoadResult::busy);
        EXPECT_THAT(readFile(SHADOW_PATH), HasSubstr("solo:HASH:"));
    }
    editZones(R"(remove(container_dn("europe")))");
    EXPECT_EQ(sam::loadSamAndReload(), sam::LoadResult::failed);
    EXPECT_THAT(readFile(SHADOW_PATH), HasSubstr("solo:HASH:"));

    editZones(R"(new_store("europe"); remove(defined("newcomer")); touch("web"))");
    EXPECT_EQ(sam::loadSamAndReload(), sam::LoadResult::installed);
    EXPECT_THAT(readFile(SHADOW_PATH), Not(HasSubstr("solo:")));
    editZones(R"(remove("CN=solo,CN=LocalUsers," + zone_dn("web")))");
}

TEST_F(Accounts, AreKeptWhileAZoneCannotBeRead) {
    editZones(R"(
profile("europe", "User", "solo", "uid:705", "gid:700", "home:/tmp", "shell:/bin/sh", "profileflag:1")
)");
    startManaging("quorad.local.account.manage.strict: true");
    ASSERT_EQ(reload(), Result::done);
    outputOf("usermod -p SECRET solo && usermod -p '!SECRET' batch");
    const auto files = [] {
        return readFile(PASSWD_PATH) + readFile(SHADOW_PATH) + readFile(GROUP_PATH);
    };
    const std::string before = files();
    ASSERT_THAT(before, testing::AllOf(HasSubstr("\nsolo:SECRET:"), HasSubstr("\nbatch:!SECRET:")));

    for (const std::string& dn :
         {sampleZoneDN("europe"), "CN=LocalUsers," + sampleZoneDN("europe"),
          // These have the profiles that change a user of the zones above, or disable one.
          "CN=host1.corp.test:zone,CN=Computers," + sampleZoneDN("web"),
          "CN=LocalUsers," + sampleZoneDN("web")}) {
        setReadable(dn, false);
        for (const bool force : {false, true}) {
            EXPECT_EQ(reload(force), Result::incomplete) << dn;
            EXPECT_EQ(files(), before) << dn;
        }
        setReadable(dn, true);
        EXPECT_EQ(reload(), Result::done) << dn;
        EXPECT_EQ(files(), before) << dn;
    }

    // Nothing but the reload itself can notice the new name.
    for (const char* names : {"'europe'), zone_dn('emea'", "'emea'), zone_dn('europe'"}) {
        editZones(VS("sam.rename(zone_dn(%s))", names));
        EXPECT_EQ(reload(), Result::done) << names;
        EXPECT_EQ(files(), before) << names;
    }
    editZones(R"(remove("CN=solo,CN=LocalUsers," + zone_dn("europe")))");
}

TEST_F(Accounts, AreUpdatedWithoutAZoneThatHasLeftTheHierarchy) {
    startManaging();
    ASSERT_EQ(reload(), Result::done);
    editZones(R"(remove(zone_dn("host")))");
    EXPECT_EQ(reload(), Result::done);
    EXPECT_THAT(readFile(PASSWD_PATH), HasSubstr("\napp:x:701:"));

    const auto renameItemOfEurope = [](const char* name, const char* newName) {
        editZones(VS(R"(
items = sam.search(zone_dn("europe"), ldb.SCOPE_BASE)[0]["description"]
replace(zone_dn("europe"), "description", [str(each).replace("%s", "%s") for each in items]))",
                     name, newName));
    };
    setReadable(sampleZoneDN("global"), false);
    m_clock.advance(std::chrono::hours(1));
    EXPECT_EQ(reload(), Result::incomplete);
    renameItemOfEurope("parentLink:", "formerLink:");
    m_clock.advance(std::chrono::hours(1));
    EXPECT_EQ(reload(), Result::done);

    renameItemOfEurope("formerLink:", "parentLink:");
    setReadable(sampleZoneDN("global"), true);
    editZones(R"(
add(zone_dn("host"), "container", displayName="$ZorvComputerZoneVersion1",
    description="schema:Dynamic_Schema_2_0")
for name in "Users", "Groups", "LocalUsers", "LocalGroups":
    add(f"CN={name},{zone_dn('host')}", "container"))");
}

TEST_F(Accounts, AreNotRemovedOnIncompleteData) {
    startManaging();
    ASSERT_EQ(reload(), Result::done);
    const int steps = m_tripwire.run([] { reload(true); });
    const std::string passwd = readFile(PASSWD_PATH);
    const std::string group = readFile(GROUP_PATH);
    const auto expectNoRemoval = [&] {
        EXPECT_EQ(reload(true), Result::incomplete);
        EXPECT_EQ(readFile(PASSWD_PATH), passwd);
        EXPECT_EQ(readFile(GROUP_PATH), group);
    };
    configure("quorad.local.account.manage.strict: true");

    editZones(R"(profile("host", "User", "app", "gecos:x\nevil::0:0::/:/bin/sh"))");
    expectNoRemoval();
    editZones(R"(profile("host", "User", "app", "uid:711"); remove(container_dn("europe")))");
    sam::DeleteCache();
    expectNoRemoval();

    configure("quorad.local.account.manage: false");
    editZones(R"(new_store("europe"))");
    ASSERT_EQ(sam::loadSamAndReload(), sam::LoadResult::installed);
    configure("quorad.local.account.manage: true");
    m_tripwire.run(expectNoRemoval, steps / 3, [&] { stopController("DC1"); });
    expectNoRemoval();

    // A profile that has lost a required value keeps its account.
    goOffline();
    editZones(R"(profile("europe", "User", "batch", "uid:702"))");
    goOnline();
    EXPECT_EQ(reload(), Result::done);
    EXPECT_THAT(readFile(PASSWD_PATH),
                testing::AllOf(Not(HasSubstr("own:")), HasSubstr("\napp:"), HasSubstr("\nbatch:")));
    EXPECT_EQ(readFile(GROUP_PATH), "root:x:0:\nops:x:700:batch,own\n");

    // So does a user whose role is malformed, until the role is really gone.
    for (const std::string record : {"sysrights=8|timebox=00", "visible=false"}) {
        editZones("replace(defined('role-listed'), 'msDS-AzApplicationData', '" + record +
                  "'); touch('web')");
        EXPECT_EQ(sam::loadSamAndReload(), sam::LoadResult::installed);
        EXPECT_EQ(readFile(PASSWD_PATH).find("\napp:") == std::string::npos,
                  record == "visible=false");
    }
}

}  // namespace
}  // namespace zorv
