// Finds the role assignments that apply to a user: directly, through a group, or to all users.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/rights/user_context.h"
#include "base/rights/xr_cache.h"

namespace zorv::sam {

// The columns that a query reads of each assignment and its role. The finder caches statements by
// the address of the Selection, so the Selection must outlive the finder.
struct Selection {
    std::string_view columns;
    // Further tables, as "cross join TABLE on ...".
    std::string_view joins{};
};

// Returns the number of groups below which one indexed look-up for each of a user's groups is
// faster than a scan of all group assignments. `assignedGroups` groups have an assignment.
size_t groupThreshold(int64_t assignedGroups);

class AssignmentFinder final {
public:
    // Handles one row, and returns false to end the query.
    using RowHandler = std::function<bool(const Sqlite::Statement& row)>;

    // In `readOnlyMode`, local group members come from the cache file even if /etc/group changed.
    AssignmentFinder(XRCache& cache, bool readOnlyMode);
    AssignmentFinder(const AssignmentFinder&) = delete;
    AssignmentFinder& operator=(const AssignmentFinder&) = delete;

    // `directOnly` leaves out the assignments to all users and to local groups.
    enum class Reach { all, directOnly };

    // Calls `handle` for each of the user's assignments, possibly more than once for the same one.
    // Throws Sqlite::DBException, and what `localGroupsOfSlot` throws.
    void forEach(const UserContext& user, const Selection& selection, const RowHandler& handle,
                 Reach reach = Reach::all);

    // Returns the principal key that a directory user has in the assignments. Somebody who was
    // moved since the load has another DN by now, and whoever has taken that DN over gets a key
    // without assignments.
    std::string assignedKeyOf(const UserContext& user);

private:
    // The ways in which an assignment can apply to a user. Each has its own SQL statement.
    enum class Road { principal, memberTable, groupFunction, everybody, computerRoles };

    // One statement, executed once for each principal, or once when the road takes none.
    struct SQLRun {
        Road road;
        std::string_view principalType{};
        std::vector<std::string_view> principals{};
    };
    using Runs = std::vector<SQLRun>;

    void scheduleSqlForADGroup(const UserContext& user, Runs& runs);
    void scheduleSqlForLocalGroup(const UserContext& user, std::string_view markedGid, Runs& runs);
    bool localGroupsAreAsLoaded() const;
    bool execute(const SQLRun& run, const Selection& selection, const RowHandler& handle);
    Sqlite::Statement& getStatement(const Selection& selection, Road road);

    XRCache& m_cache;
    const bool m_readOnlyMode;
    Sqlite::Statement m_begin;
    Sqlite::Statement m_commit;
    Sqlite::Statement m_assignedKey;
    // Whether the table `member` may lack a user's group.
    bool m_lacksMembers = false;
    bool m_anyLocalGroup = false;
    size_t m_adGroupThreshold = 0;
    size_t m_localGroupThreshold = 0;
    // The modification time of the /etc/group that the cache file was built from; 0 when unknown.
    int64_t m_groupStamp = 0;

    // The local groups of the running query's user, when /etc/group has changed since the load.
    std::set<std::string> m_localGroups;
    // The groups for which the SQL function "ismember" is true during the current run, sorted.
    std::vector<std::string_view> m_members;
    std::map<std::pair<const Selection*, Road>, Sqlite::Statement> m_statements;
};

}  // namespace zorv::sam
