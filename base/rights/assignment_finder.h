// Finds the rows of those assignments that are a user's: its own, its groups' and everybody's.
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

// What a query reads of each assignment and its role. It must live as long as the finder.
struct Selection {
    std::string_view columns;
    // Further tables, as "cross join TABLE on ...".
    std::string_view joins{};
};

// Below this many groups of a user, one look-up for each beats a scan over all assignments to
// groups, when `assignedGroups` groups have one.
size_t groupThreshold(int64_t assignedGroups);

class AssignmentFinder final {
public:
    // Takes one row, and returns false when it wants no more.
    using RowHandler = std::function<bool(const Sqlite::Statement& row)>;

    // In `readOnlyMode` the local groups are those of the cache, even when /etc/group has changed.
    AssignmentFinder(XRCache& cache, bool readOnlyMode);
    AssignmentFinder(const AssignmentFinder&) = delete;
    AssignmentFinder& operator=(const AssignmentFinder&) = delete;

    // `directOnly` leaves out the assignments to everybody and to local groups.
    enum class Reach { all, directOnly };

    // An assignment can come more than once. Throws Sqlite::DBException, and what
    // `localGroupsOfSlot` throws.
    void forEach(const UserContext& user, const Selection& selection, const RowHandler& handle,
                 Reach reach = Reach::all);

private:
    // The ways from a user to its assignments.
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
    bool m_anyLocalGroup = false;
    size_t m_adGroupThreshold = 0;
    size_t m_localGroupThreshold = 0;
    // The time of /etc/group that the cache's members are good for; 0 when there is none.
    int64_t m_groupStamp = 0;

    // The local groups of the running query's user, when /etc/group has changed since the load.
    std::set<std::string> m_localGroups;
    // The groups for which the SQL function "ismember" is true during the current run, sorted.
    std::vector<std::string_view> m_members;
    std::map<std::pair<const Selection*, Road>, Sqlite::Statement> m_statements;
};

}  // namespace zorv::sam
