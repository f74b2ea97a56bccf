// The queries, on files that SQL alone has filled.

#include "base/rights/data_reader.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "base/dns/test_clock.h"
#include "base/foundation/files.h"
#include "base/rights/reader_pool.h"
#include "base/rights/slots.h"
#include "base/rights/time_box.h"

namespace zorv::sam {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using Mode = XRCache::Mode;

constexpr auto CLASSIC = ZoneStyle::classic;
constexpr auto HIERARCHICAL = ZoneStyle::hierarchical;
constexpr int64_t HOUR = 3600;
// 2030-01-07 00:00 UTC.
constexpr int64_t MONDAY = 1893974400;

// The role "office" applies on Mondays from 08:00 to 16:00.
constexpr char DEFINITIONS[] = R"(
    insert into role values
        (1, 'login', null, 0x1b, null, '', 'cn=login', 1, 1),
        (2, 'hidden', null, 0x05, null, '', 'cn=hidden', 0, 0),
        (3, 'office', x'0000000000ff000000000000000000000000000000', 0x03, 'jail', '', 'cn=office', 0, 1),
        (4, 'rescue', null, 0x48, null, '', 'cn=rescue', 1, 0);
    insert into pam values (1, 'ssh', '', 'ssh*', 1, 'cn=ssh'), (2, 'su', '', 'su', 2, 'cn=su');
    insert into command(id, name, cmd, dn) values (1, 'ls', '/bin/ls', 'cn=ls');
    insert into role_pam values (1, 1), (3, 2);
    insert into role_cmd values (1, 1);
    insert into velmora_sam_stat1 values (null, 'groupstamp', 1000);
)";

void install(const std::string& assignments, const std::string& more = "") {
    const std::string path = XR_CACHE_PATH + std::string(".next");
    const auto cache = XRCache::Open(path, Mode::truncate);
    cache->database().exec(
        DEFINITIONS +
        ("insert into assignment(role, principal_type, principal, start, [end]) values " +
         assignments + ";") +
        more);
    cache->close();
    fs::rename(path, XR_CACHE_PATH);
}

XRDataReader openReader(bool readOnlyMode = false) {
    return XRDataReader(XRCache::Open(XR_CACHE_PATH, Mode::readOnly), readOnlyMode);
}

void setGroupFileTime(time_t time) {
    const timespec times[] = {{time, 0}, {time, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, "/etc/group", times, 0), 0);
}

class DataReader : public testing::Test {
protected:
    DataReader() {
        setenv("TZ", "UTC", 1);
        tzset();
        fs::remove_all("/var/velmorix");
        fs::create_directories("/var/velmorix");
        setGroupFileTime(1000);
        localGroupsOfSlot().fill({});
        m_clock.setWall(MONDAY);
    }

    UserContext person(const std::string& name, const std::vector<std::string>& groups = {}) {
        const ADObject& user = m_users.emplace_back("CN=" + name);
        user["_objectCategory"] = "Person";
        user["_UnixName"] = name;
        user["_Gid"] = "500";
        user["_groupSidList"] = groups;
        return {user, "cn=" + name};
    }

    ShiftedClock m_clock;
    ADObjectList m_users;
};

TEST_F(DataReader, FindsTheSameGroupsByEveryRoad) {
    std::string assignments = "(1, 'g', 'S-2', null, null), (2, 'g', 'S-1', null, null)";
    for (int i = 0; i < 98; ++i) assignments += VS(", (4, 'g', 'S-9%d', null, null)", i);
    install(assignments, "insert into member values ('cn=ann', 'S-1'), ('cn=ann', 'S-2');");
    XRDataReader reader = openReader();

    std::vector<std::string> many = {"S-2", "S-1"};
    for (int i = 0; i < 20; ++i) many.insert(many.begin() + 1, VS("S-%d7", 30 - i));
    for (const UserContext& user :
         {person("ann"), person("bob", {"S-2", "S-1"}), person("cy", many)}) {
        SCOPED_TRACE(user.key);
        // Only one of the two roles has 0x10.
        EXPECT_EQ(reader.getSysRights(user, Answer::exact), (SysRights{0x0f, true}));
        EXPECT_TRUE(reader.pamAppOk(user, "sshd", HIERARCHICAL));
        EXPECT_FALSE(reader.pamAppOk(user, "su", HIERARCHICAL));
        EXPECT_EQ(reader.getRolesForUser(user, HIERARCHICAL).size(), 5u);
    }
    // The user's own list holds over the table of members.
    EXPECT_FALSE(reader.getSysRights(person("ann", {"S-3"}), Answer::exact));
    person("ann");
    m_users.back()["_MembershipAcquired"] = MONDAY;
    const UserContext inNoGroup(m_users.back(), "cn=ann");
    EXPECT_FALSE(reader.getSysRights(inNoGroup, Answer::exact))
        << "a foreign user, removed from all";
}

TEST(GroupThreshold, IsTheCountOverItsLogarithm) {
    const std::pair<int, size_t> cases[] = {{0, 0}, {1, 1},  {2, 2},    {3, 1},
                                            {8, 2}, {16, 4}, {100, 14}, {1000, 100}};
    for (const auto& [groups, threshold] : cases) EXPECT_EQ(groupThreshold(groups), threshold);
}

TEST_F(DataReader, FollowsTheClock) {
    install(VS("(3, 'u', 'cn=ann', null, null), (1, 'u', 'cn=bob', %ld, %ld)", MONDAY + 2 * HOUR,
               MONDAY + 4 * HOUR));
    XRDataReader reader = openReader();
    const struct {
        const char* user;
        const char* application;
        int64_t time;
        uint32_t rights;
        bool allowed;
        int64_t cutoff;
    } cases[] = {
        {"ann", "su", 7 * HOUR + 60, 0, false, MONDAY + 8 * HOUR},
        {"ann", "su", 15 * HOUR + 3500, 0x03, true, MONDAY + 16 * HOUR},
        {"ann", "su", 16 * HOUR, 0, false, MONDAY + 176 * HOUR},
        {"bob", "sshd", HOUR, 0, false, MONDAY + 2 * HOUR},
        {"bob", "sshd", 2 * HOUR, 0x1b, false, MONDAY + 2 * HOUR + 1},
        {"bob", "sshd", 3 * HOUR, 0x1b, true, MONDAY + 4 * HOUR},
        {"bob", "sshd", 4 * HOUR, 0x1b, false, MONDAY + 4 * HOUR + 1},
        {"bob", "sshd", 5 * HOUR, 0, false, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(VS("%s at %ld", c.user, c.time));
        m_clock.setWall(MONDAY + c.time);
        const UserContext user = person(c.user);
        EXPECT_EQ(reader.getSysRights(user, Answer::quick), (SysRights{c.rights, true}));
        EXPECT_EQ(reader.pamAppOk(user, c.application, HIERARCHICAL), c.allowed);
        // Outside its hours a role doesn't open every application.
        EXPECT_EQ(reader.pamAppOk(user, c.application, CLASSIC), c.allowed);
        EXPECT_EQ(reader.nextCutoff(user), c.cutoff);
        EXPECT_EQ(reader.isSandBoxed(user, Answer::exact, HIERARCHICAL), !(c.rights & 0x08));
        EXPECT_EQ(reader.isSandBoxed(user, Answer::exact, CLASSIC), user.key == "cn=ann");
    }
}

TEST_F(DataReader, ReadsTimeBoxesInLocalTime) {
    std::string sundayMidnight(TIME_BOX_SIZE, '\0');
    sundayMidnight[1] = 1;
    std::string saturdayNight(TIME_BOX_SIZE, '\0');
    saturdayNight[0] = '\x80';
    setenv("TZ", "IST-5:30", 1);
    tzset();
    const int64_t sunday = MONDAY - 24 * HOUR - 5 * HOUR - 1800;
    EXPECT_TRUE(timeBoxAllows(sundayMidnight, sunday + HOUR - 1));
    EXPECT_TRUE(timeBoxAllows(saturdayNight, sunday - 1));
    EXPECT_EQ(nextTimeBoxChange(sundayMidnight, sunday + 1), sunday + HOUR);
    EXPECT_EQ(nextTimeBoxChange(allHours(), sunday), std::nullopt);
    EXPECT_FALSE(timeBoxAllows("\xff", sunday));
}

TEST_F(DataReader, RestrictsInAClassicZoneOnlyWhomARoleRestricts) {
    install(
        "(3, 'u', 'cn=ann', null, null), (2, 'u', 'cn=ann', null, null),"
        "(2, 'u', 'cn=bob', null, 5), (3, 'a', '', 5, 6)");
    XRDataReader reader = openReader();
    for (const char* name : {"ann", "bob", "cy"})
        EXPECT_FALSE(reader.isSandBoxed(person(name), Answer::exact, CLASSIC)) << name;

    install("(2, 'u', 'cn=bob', null, null)");
    XRDataReader next = openReader();
    EXPECT_TRUE(next.pamAppOk(person("bob"), "login", CLASSIC));
    EXPECT_FALSE(next.pamAppOk(person("bob"), "login", HIERARCHICAL));
    EXPECT_TRUE(next.pamAppOk(person("cy"), " XrDo-i", HIERARCHICAL));
}

TEST_F(DataReader, GivesNoQuickRightsToAUserWithoutARole) {
    const UserContext root(LocalUser{"root", "0", "0"});
    for (const char* rows : {"(1, 'u', 'cn=ann', null, null)", "(1, 'x', '', null, null)"}) {
        install(rows);
        EXPECT_FALSE(openReader().getSysRights(person("eve"), Answer::quick)) << rows;
    }
    install("(1, 'a', '', null, 5)");
    EXPECT_EQ(openReader().getSysRights(person("eve"), Answer::quick), (SysRights{0, true}));
    install("(1, 'a', '', null, null)");
    EXPECT_EQ(openReader().getSysRights(person("eve"), Answer::quick), (SysRights{0x1b, true}));
    EXPECT_FALSE(openReader().getSysRights(root, Answer::quick));
}

TEST_F(DataReader, AsksForLocalGroupsOnceTheirFileHasChanged) {
    install("(1, '%', 'wheel', null, null), (4, '#', '#7', null, null)",
            "insert into member values ('ann', 'wheel'), ('#10', 'wheel'), ('both', 'wheel');");
    XRDataReader reader = openReader();
    const auto rightsOf = [&](const UserContext& user) {
        return reader.getSysRights(user, Answer::exact).value_or(SysRights{}).rights;
    };
    EXPECT_EQ(rightsOf(person("ann")), 0x1bu);
    EXPECT_EQ(rightsOf(UserContext(LocalUser{"lp", "7", "10"})), 0x4bu);
    EXPECT_EQ(rightsOf(person("bob")), 0u);
    // One assignment, though two rows of members lead to it.
    EXPECT_EQ(reader.getRolesForUser(UserContext(LocalUser{"both", "1", "10"}), CLASSIC).size(),
              4u);

    setGroupFileTime(1001);
    EXPECT_TRUE(openReader(true).getSysRights(person("ann"), Answer::exact));
    EXPECT_THROW(rightsOf(person("ann")), TryAgainException);
    localGroupsOfSlot().fill([](std::string_view user, std::string_view) {
        return user == "bob" ? std::set<std::string>{"adm", "wheel"} : std::set<std::string>{};
    });
    EXPECT_EQ(rightsOf(person("ann")), 0u);
    EXPECT_EQ(rightsOf(person("bob")), 0x1bu);
}

TEST_F(DataReader, ListsRolesWithEachRightOnce) {
    install("(3, 'u', 'cn=ann', 5, null), (1, 'u', 'cn=ann', null, null), (1, 'a', '', null, null)",
            "update assignment set computer_role = 'web' where id = 3;");
    XRDataReader reader = openReader();
    const ADObjectList list = reader.getRolesForUser(person("ann"), HIERARCHICAL);
    std::vector<std::string> rows;
    for (const ADObject& row : list)
        rows.push_back(row.getString("version") + row.getString("tname") + row.getString("id") +
                       row.getString("name") + "/" + row.getString("rname"));
    EXPECT_THAT(rows, ElementsAre("2/", "a3office/", "a1login/", "a1login/", "p1ssh/login",
                                  "p2su/office", "c1ls/login"));
    EXPECT_EQ(list[1].getString("timebox").size(), TIME_BOX_SIZE);
    EXPECT_TRUE(list[1]["end"].empty());

    const UserContext everybody(LocalUser{std::string(ALL_USERS), "", ""});
    EXPECT_EQ(reader.getRolesForUser(everybody, CLASSIC).at(1).getString("computer_role"), "web");
}

TEST_F(DataReader, ListsPrincipals) {
    install(
        "(1, 'u', 'cn=ann', null, null), (2, 'g', 'S-1', null, null), (2, 'a', '', null, null),"
        "(1, '%', 'adm', null, null), (4, '%', 'wheel', null, null), (4, '#', '#0', null, null),"
        "(4, '#', 'ops', null, null), (4, '#', 'former', null, 5), (4, 'x', '', null, 5)");
    XRDataReader reader = openReader();
    const Assignments all = reader.getAssignments(Roles::all);
    EXPECT_THAT(all.groups, ElementsAre("S-1"));
    EXPECT_TRUE(all.allUsers);
    const Assignments visible = reader.getAssignments(Roles::visibleOnly);
    EXPECT_THAT(visible.users, ElementsAre("cn=ann"));
    EXPECT_THAT(visible.localGroups, ElementsAre("adm"));
    EXPECT_FALSE(visible.allUsers || visible.groups.size());

    EXPECT_TRUE(reader.getAssignmentsForLocal(Roles::all).allUsers);
    EXPECT_THAT(reader.getAssignmentsForLocal(Roles::visibleOnly).groups, ElementsAre("adm"));
    const LocalAccountAssignments permitted = reader.getAlwaysPermitLoginRAs();
    EXPECT_FALSE(permitted.allUsers);
    EXPECT_THAT(permitted.users, ElementsAre("ops"));
    EXPECT_THAT(permitted.uids, ElementsAre("0"));
    EXPECT_THAT(permitted.groups, ElementsAre("wheel"));
}

TEST_F(DataReader, PoolServesNoReaderOfAReplacedFile) {
    install("(1, 'u', 'cn=ann', null, null)");
    std::vector<std::unique_ptr<SamReader>> out;
    for (int i = 0; i < 7; ++i) out.push_back(GetReader());
    install("(1, 'u', 'cn=bob', null, null)");
    EXPECT_TRUE(out[0]->queries.getSysRights(person("ann"), Answer::exact));
    for (auto& reader : out) ReleaseReader(std::move(reader));
    EXPECT_EQ(idleReaderCount(), 5u);

    EXPECT_FALSE(GetReader()->queries.getSysRights(person("ann"), Answer::exact));
    std::ofstream(XR_CACHE_PATH) << "garbage";
    EXPECT_FALSE(GetReader());
}

TEST_F(DataReader, FileKeepsOneStampAndOneCountWhenReopened) {
    install("(1, 'g', 'S-1', null, null), (2, 'g', 'S-1', null, null)");
    EXPECT_EQ(fs::status(XR_CACHE_PATH).permissions(), fs::perms(0600));
    m_clock.setWall(MONDAY + HOUR);
    XRCache::Open(XR_CACHE_PATH, Mode::readWrite);
    const auto cache = XRCache::Open(XR_CACHE_PATH, Mode::readOnly);
    EXPECT_GE(cache->getDBTimeFromCache(), MONDAY + HOUR);
    EXPECT_EQ(cache->prepare("select count(*) from velmora_sam_db_data").queryInt(), 2);
    EXPECT_EQ(
        cache->prepare("select sum(value) from velmora_sam_stat1 where key = 'adgroup'").queryInt(),
        1);
}

TEST_F(DataReader, ConvertsEveryOlderVersionOrLeavesTheFile) {
    const char* const stepsBack[] = {
        "alter table command drop digest; update velmora_sam_db_data set value = '1.0.2' where key "
        "like 's%';",
        "alter table command drop serole; alter table command drop setype;"
        "update velmora_sam_db_data set value = '1.0.1' where key like 's%';",
        "alter table role drop visible; update velmora_sam_db_data set value = '1.0.0' where key "
        "like 's%';",
        "drop table user_info; drop table velmora_sam_db_data;",
        "drop table velmora_sam_stat1; alter table role drop allowlocaluser;"
        "alter table assignment drop computer_role;",
    };
    const auto installOld = [](const std::string& changes) {
        install("(1, 'u', 'cn=ann', null, null)");
        Sqlite::DB(XR_CACHE_PATH, SQLITE_OPEN_READWRITE).exec(changes);
    };
    std::string changes;
    for (const char* step : stepsBack) {
        SCOPED_TRACE(step);
        installOld(changes += step);
        EXPECT_THROW(openReader(), BadDataException);
        ASSERT_TRUE(ConvertXRCache(XR_CACHE_PATH));
        EXPECT_EQ(openReader().getRolesForUser(person("ann"), CLASSIC).size(), 4u);
    }
    for (const std::string& bad : {changes + "drop table command;",
                                   std::string("update velmora_sam_db_data set value = '2.0';")}) {
        installOld(bad);
        const std::string before = readFile(XR_CACHE_PATH);
        EXPECT_FALSE(ConvertXRCache(XR_CACHE_PATH));
        EXPECT_TRUE(readFile(XR_CACHE_PATH) == before);
        EXPECT_EQ(std::distance(fs::directory_iterator("/var/velmorix"), {}), 1);
    }
}

}  // namespace
}  // namespace zorv::sam
