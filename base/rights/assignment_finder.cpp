/*
 * Finds a user's role assignments by running a few SQL statements against the cache. forEach first
 * plans the runs for the user, for directory groups and for local groups, then executes them in
 * one transaction and passes each row to the handler until that returns false. For groups it
 * chooses between a look-up for each group and one scan that calls the SQL function ismember. Runs
 * hold views into strings owned by the user, the finder or forEach, which must live until the last
 * run ends. The members, local groups and cached statements are shared between calls, so a handler
 * must not start another query on the same finder.
 */
#include "base/rights/assignment_finder.h"

#include <sys/stat.h>

#include <algorithm>
#include <bit>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/rights/principal_type.h"
#include "base/rights/slots.h"

namespace zorv::sam {
namespace {

LogCategory logger("xr.datareader");

// For each road, what follows "from" up to the role, and what follows "where"; ?1 is the principal
// type and ?2 the principal. "cross join" fixes the order of the tables, and "+" keeps SQLite from
// the index of principal types, which has nearly all rows under one key.
constexpr struct {
    const char* tables;
    const char* condition;
} ROADS[] = {
    {"assignment", "+assignment.principal_type = ?1 and assignment.principal = ?2"},
    {"[member] cross join assignment on assignment.principal = +member.[group]",
     "+assignment.principal_type = ?1 and member.[user] = ?2"},
    {"assignment", "assignment.principal_type = ?1 and ismember(assignment.principal)"},
    {"assignment", "assignment.principal_type = ?1"},
    {"assignment", "assignment.computer_role is not null"},
};

std::map<std::string, int64_t> readStatistics(XRCache& cache) {
    std::map<std::string, int64_t> statistics;
    Sqlite::Statement query = cache.prepare("select key, value from velmora_sam_stat1");
    while (query.step()) statistics[query.columnText(0)] = query.columnInt64(1);
    return statistics;
}

// Returns false when the handler wants no more rows.
bool handleRows(Sqlite::Statement& statement, const AssignmentFinder::RowHandler& handle) {
    bool wantsMore = true;
    while (wantsMore && statement.step()) wantsMore = handle(statement);
    // Needed also after an early stop: the statement is cached, and SQLite refuses new bindings
    // until it is reset.
    statement.reset();
    return wantsMore;
}

}  // namespace

size_t groupThreshold(int64_t assignedGroups) {
    // With one group, bit_width(0) would be 0 and the division below would fail. The result here
    // is 1 for one group and 0 for none.
    if (assignedGroups <= 1) return assignedGroups == 1;
    const auto groups = static_cast<size_t>(assignedGroups);
    // The cost of one look-up: the logarithm, rounded up.
    return groups / std::bit_width(groups - 1);
}

AssignmentFinder::AssignmentFinder(XRCache& cache, bool readOnlyMode)
    : m_cache(cache),
      m_readOnlyMode(readOnlyMode),
      m_begin(cache.prepare("begin")),
      m_commit(cache.prepare("commit")),
      // The second part is for somebody who has the DN of another user with roles.
      m_assignedKey(cache.prepare(
          "select [group] from member where [user] = ?1 union all select ?1 from member"
          " where [user] = ?2 and [group] between '<GUID=' and '<GUID>'")) {
    // The function reads m_members at the time of each call, so one prepared statement serves
    // every user. It has to be registered before a statement that names it is prepared, which
    // getStatement does only on first use.
    cache.database().createFunction("ismember", [this](std::string_view group) {
        return std::binary_search(m_members.begin(), m_members.end(), group);
    });
    m_lacksMembers = cache.getData(XR_CACHE_LACKS_MEMBERS_KEY).has_value();
    m_anyLocalGroup = cache.prepare("select 1 from assignment where principal_type = '%'").step();

    auto statistics = readStatistics(cache);
    // A missing statistic reads as 0, and no group count is below a threshold of 0, so the scan is
    // chosen.
    m_adGroupThreshold = groupThreshold(statistics["adgroup"]);
    m_localGroupThreshold = groupThreshold(statistics["lgroup"]);
    // A file that changed in the second of the load can change again and keep its stamp.
    const int64_t builtAt = cache.getDBTimeFromCache();
    // When the stamp isn't older than the build, m_groupStamp stays 0. With both at 1000 it is
    // dropped, with a stamp of 999 it is kept. A build time of 0 is unknown and keeps the stamp.
    if (builtAt == 0 || statistics["groupstamp"] < builtAt) m_groupStamp = statistics["groupstamp"];
}

// Looks in the member table under the GUID first, which gives the key from the load. Failing that,
// if the user's DN has a row whose group begins with "<GUID=", the DN belonged to somebody else
// and the result is the GUID form. Without a row, the current key stands. The range works because
// ">" directly follows "=" in ASCII.
std::string AssignmentFinder::assignedKeyOf(const UserContext& user) {
    if (user.guid.isNull()) return user.key;
    m_assignedKey.bindText(1, user.guid.toDN());
    m_assignedKey.bindText(2, user.key);
    // The text is copied before the reset, which ends the validity of the row.
    const std::string key = m_assignedKey.step() ? m_assignedKey.columnText(0) : user.key;
    m_assignedKey.reset();
    return key;
}

void AssignmentFinder::forEach(const UserContext& user, const Selection& selection,
                               const RowHandler& handle, Reach reach) {
    // These strings are named variables because the runs keep views of them until the loop ends.
    const std::string markedUid = PrincipalType::ID_MARK + user.uid;
    const std::string markedGid = PrincipalType::ID_MARK + user.gid;
    Runs runs;
    if (!user.isLocal) {
        runs.push_back({Road::principal, PrincipalType::USER, {user.key}});
        if (reach == Reach::all) runs.push_back({Road::everybody, PrincipalType::EVERY_USER});
        scheduleSqlForADGroup(user, runs);
    } else if (user.key == ALL_USERS) {
        // This run has no principal type, as the condition of its road takes no parameters.
        runs.push_back({Road::computerRoles});
    } else {
        runs.push_back({Road::principal, PrincipalType::LOCAL_USER, {user.key, markedUid}});
        runs.push_back({Road::everybody, PrincipalType::EVERY_LOCAL_USER});
    }
    // Local groups are scheduled for directory users too, as these can have a Unix name.
    if (reach == Reach::all) scheduleSqlForLocalGroup(user, markedGid, runs);

    // In one transaction, SQLite locks and checks the file once and not for each statement.
    m_begin.execute();
    const std::string assignedKey = assignedKeyOf(user);
    for (SQLRun& run : runs) {
        // The runs were planned with the current key, and this swaps in the one that the
        // assignments use. assignedKey lives outside the loop because the runs now view it.
        std::ranges::replace(run.principals, std::string_view(user.key), assignedKey);
        // A handler that wants no more rows ends all runs, but the commit still follows.
        if (!execute(run, selection, handle)) break;
    }
    m_commit.execute();
}

void AssignmentFinder::scheduleSqlForADGroup(const UserContext& user, Runs& runs) {
    if (!user.groupSids) {
        // Without the user's groups, the member table is the only source. If it may be incomplete,
        // an error is better than silently missing roles.
        if (m_lacksMembers)
            throw BaseException("Neither the groups of " + user.key +
                                    " nor the members of all groups with roles are known",
                                result::NETWORK_ERROR);
        runs.push_back({Road::memberTable, PrincipalType::GROUP, {user.key}});
        return;
    }
    const auto& groups = *user.groupSids;
    // The message shows both sides of the comparison, whichever way it turns out.
    LOG(logger, TRACE, "Use optimized sql for AD group: %zu < %zu", groups.size(),
        m_adGroupThreshold);
    runs.push_back({groups.size() < m_adGroupThreshold ? Road::principal : Road::groupFunction,
                    PrincipalType::GROUP,
                    {groups.begin(), groups.end()}});
}

void AssignmentFinder::scheduleSqlForLocalGroup(const UserContext& user, std::string_view markedGid,
                                                Runs& runs) {
    if (!m_anyLocalGroup || user.unixName.empty()) return;
    if (localGroupsAreAsLoaded()) {
        // Both the name and the marked group ID are looked up as members, so an assignment can
        // turn up twice.
        runs.push_back({Road::memberTable, PrincipalType::LOCAL_GROUP, {user.unixName, markedGid}});
        return;
    }
    // Kept in a member and not in a local variable, since the run below holds views of these names
    // after this method returns.
    m_localGroups = localGroupsOfSlot()(user.unixName, user.gid);
    LOG(logger, TRACE, "Use optimized sql for local group: %zu < %zu", m_localGroups.size(),
        m_localGroupThreshold);
    runs.push_back(
        {m_localGroups.size() < m_localGroupThreshold ? Road::principal : Road::groupFunction,
         PrincipalType::LOCAL_GROUP,
         {m_localGroups.begin(), m_localGroups.end()}});
}

bool AssignmentFinder::localGroupsAreAsLoaded() const {
    struct stat status {};
    // Any other time counts as a change, even an older one, and so does a stamp of 0. If the file
    // can't be examined, the member table is used.
    if (stat("/etc/group", &status) != 0 || status.st_mtime == m_groupStamp) return true;
    LOG(logger, DEBUG, "/etc/group is newer than xr.cache, need to read from LAH");
    if (m_readOnlyMode)
        LOG(logger, TRACE, "Update local group info is disabled in read-only mode.");
    return m_readOnlyMode;
}

bool AssignmentFinder::execute(const SQLRun& run, const Selection& selection,
                               const RowHandler& handle) {
    Sqlite::Statement& statement = getStatement(selection, run.road);
    if (!run.principalType.empty()) statement.bindText(1, run.principalType);
    if (run.road == Road::groupFunction) {
        // Must be set and sorted before the statement steps, because ismember does a binary search
        // for each row.
        m_members = run.principals;
        std::sort(m_members.begin(), m_members.end());
    }
    if (run.road != Road::principal && run.road != Road::memberTable)
        return handleRows(statement, handle);

    // The type bound above survives each reset, so only the principal changes. An empty list
    // executes nothing and returns true, which lets the next run proceed.
    return std::ranges::all_of(run.principals, [&](std::string_view principal) {
        statement.bindText(2, principal);
        return handleRows(statement, handle);
    });
}

Sqlite::Statement& AssignmentFinder::getStatement(const Selection& selection, Road road) {
    const auto key = std::pair(&selection, road);
    if (const auto found = m_statements.find(key); found != m_statements.end())
        return found->second;

    // The road is the index, so ROADS must keep the order of the enumerators of Road.
    const auto& [tables, condition] = ROADS[static_cast<size_t>(road)];
    const std::string sql = "select " + std::string(selection.columns) + " from " + tables +
                            " cross join role on role.id = assignment.role " +
                            std::string(selection.joins) + " where " + condition;
    // Later insertions don't move the entries of a std::map, so the returned reference stays
    // valid.
    return m_statements.emplace(key, m_cache.prepare(sql)).first->second;
}

}  // namespace zorv::sam
