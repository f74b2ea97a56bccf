// How our own processor time for loading the authorization store grows with its assignments, and a
// question about a user's rights beside the same statements on SQLite alone.
#include <sqlite3.h>

#include <cstdlib>

#include "base/directory/find.h"
#include "base/foundation/config_keys.h"
#include "base/rights/reload.h"
#include "base/rights/rights.h"
#include "base/rights/xr_cache.h"
#include "bench/ratio.h"
#include "tests/agent_console/stand_in_daemon.h"

namespace {

using namespace zorv;

constexpr int QUESTIONS = 2000;
constexpr size_t GROUPS_OF_USER = 10;

void require(bool condition) {
    if (!condition) abort();
}

// One assignment in twenty is to a group of its own, the others are to users.
void addAssignments(int from, int to) {
    const std::string script = VS(R"(
from samba.auth import system_session
from samba.param import LoadParm
from samba.samdb import SamDB
sam = SamDB("/mnt/private/sam.ldb", session_info=system_session(), lp=LoadParm("/mnt/etc/smb.conf"),
            options=["batch_mode:1", "transaction_index_cache_size:200000"])
sam.transaction_start()
role = defined("role-login")
for i in range(%d, %d):
    member, kind = f"CN=user{i %% 2500 + 1:04},OU=People,DC=corp,DC=test", "u"
    if i %% 20 == 0:
        add(f"CN=g{i},OU=Staff,DC=corp,DC=test", "group", member=member)
        member, kind = f"CN=g{i},OU=Staff,DC=corp,DC=test", "g"
    add(f"CN=a{i},{part_dn('Role', 'web')}", "msDS-AzRole", msDS_AzApplicationData="ptype=" + kind,
        msDS_TasksForAzRole=role, msDS_MembersForAzRole=member)
sam.transaction_commit()
)",
                                  from, to);
    const std::string command =
        "cat \"$(dirname $JOIN_ZONE)/../directory/store_editor.py\" - <<'END' | "
        "$ON_DC1 /usr/bin/python3 -\n" +
        script + "END\n";
    require(system(command.c_str()) == 0);
}

double secondsOfLoad() {
    const auto load = [] {
        require(sam::loadSamAndReload({.force = true, .reloadFromAD = true}) ==
                sam::LoadResult::installed);
    };
    double best = 1e99;
    for (int round = 0; round < 7; ++round)
        best = std::min(best, secondsOf(load, CLOCK_THREAD_CPUTIME_ID));
    return best;
}

class PlainQuestion final {
public:
    PlainQuestion() {
        sqlite3_open_v2(sam::XR_CACHE_PATH, &m_database, SQLITE_OPEN_READONLY | SQLITE_OPEN_NOMUTEX,
                        nullptr);
        const std::string select =
            "select assignment.start, assignment.end, role.timebox, role.sysrights, role.visible"
            " from assignment cross join role on role.id = assignment.role where ";
        const auto prepare = [&](const char* condition, sqlite3_stmt** statement) {
            require(sqlite3_prepare_v2(m_database, (select + condition).c_str(), -1, statement,
                                       nullptr) == SQLITE_OK);
        };
        prepare("+assignment.principal_type = ?1 and assignment.principal = ?2", &m_byPrincipal);
        prepare("assignment.principal_type = ?1", &m_byType);
        sqlite3_prepare_v2(m_database, "begin", -1, &m_begin, nullptr);
        sqlite3_prepare_v2(m_database, "commit", -1, &m_commit, nullptr);
    }

    int ask(const std::string& user, const std::vector<std::string>& groups) {
        run(m_begin, nullptr, nullptr);
        int rights = run(m_byPrincipal, "u", user.c_str()) | run(m_byType, "a", nullptr);
        for (const std::string& group : groups) rights |= run(m_byPrincipal, "g", group.c_str());
        run(m_commit, nullptr, nullptr);
        return rights;
    }

private:
    static int run(sqlite3_stmt* statement, const char* type, const char* principal) {
        if (type) sqlite3_bind_text(statement, 1, type, -1, SQLITE_STATIC);
        if (principal) sqlite3_bind_text(statement, 2, principal, -1, SQLITE_STATIC);
        int rights = 0;
        while (sqlite3_step(statement) == SQLITE_ROW) rights |= sqlite3_column_int(statement, 3);
        sqlite3_reset(statement);
        return rights;
    }

    sqlite3* m_database = nullptr;
    sqlite3_stmt* m_byPrincipal = nullptr;
    sqlite3_stmt* m_byType = nullptr;
    sqlite3_stmt* m_begin = nullptr;
    sqlite3_stmt* m_commit = nullptr;
};

void compareQuestions() {
    const auto assigned = sam::GetAssignments(sam::Roles::all).groups;
    const std::vector groups(assigned.begin(), std::next(assigned.begin(), GROUPS_OF_USER));
    const std::string key = "cn=user0100,ou=people,dc=corp,dc=test";
    const ADObject user(key);
    user.setGuid(zorv::find(key, {PN::AD_SAMACCOUNTNAME}, defaultOps).guid());
    user["_objectCategory"] = "Person";
    user["_groupSidList"] = groups;

    PlainQuestion plain;
    const auto ours = [&] {
        for (int i = 0; i < QUESTIONS; ++i) require(sam::GetSysRights(user)->rights == 11);
    };
    const auto yardstick = [&] {
        for (int i = 0; i < QUESTIONS; ++i) require(plain.ask(key, groups) == 11);
    };
    printf("rights question: %.1f microseconds\n",
           secondsOf(ours, CLOCK_THREAD_CPUTIME_ID) / QUESTIONS * 1e6);
    reportRatio("rights question / its statements on SQLite",
                timeRatio(ours, yardstick, 5, CLOCK_THREAD_CPUTIME_ID), Limit::atMost, 1.5);
}

}  // namespace

int main() {
    require(system("$JOIN_ZONE web") == 0);
    const StandInDaemon daemon;
    daemon.awaitBackgroundWork();

    addAssignments(0, 2000);
    const double half = secondsOfLoad();
    addAssignments(2000, 4000);
    const double whole = secondsOfLoad();
    printf("loading 4,000 assignments: %.2f s of our processor time\n", whole);
    reportRatio("loading 4,000 assignments / 2,000", whole / half, Limit::atMost, 2.5);
    compareQuestions();
}
