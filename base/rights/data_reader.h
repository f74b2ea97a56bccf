// Runs the queries of rights.h on one cache file. rights.h describes the results.
#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "base/object/object.h"
#include "base/rights/answers.h"
#include "base/rights/assignment_finder.h"
#include "base/rights/user_context.h"
#include "base/rights/xr_cache.h"

namespace zorv::sam {

// A reader is used by one thread at a time, and never sees a newer file. Its queries throw when the
// file or the user's local groups can't be read; the reader must not be used again then.
class XRDataReader final {
public:
    // Throws when the file is not a cache of the current version. In `readOnlyMode`, local group
    // members come from the cache file even if /etc/group changed.
    explicit XRDataReader(std::unique_ptr<XRCache> cache, bool readOnlyMode = false);

    bool pamAppOk(const UserContext& user, std::string_view application, ZoneStyle zone);
    bool isSandBoxed(const UserContext& user, Answer answer, ZoneStyle zone);
    int64_t nextCutoff(const UserContext& user);
    std::optional<SysRights> getSysRights(const UserContext& user, Answer answer);
    bool hasOwnRoles(const UserContext& user);
    ADObjectList getRolesForUser(const UserContext& user, ZoneStyle zone);

    Assignments getAssignments(Roles roles);
    LocalAccountAssignments getAssignmentsForLocal(Roles roles);
    LocalAccountAssignments getAlwaysPermitLoginRAs();
    // Returns when the file was built, or 0 when it does not record that.
    int64_t getDBTime() { return m_cache->getDBTimeFromCache(); }

private:
    void findUniformRights();
    bool hasRow(std::string_view condition);
    bool hasOnlyRestrictedShells(const UserContext& user);

    const std::unique_ptr<XRCache> m_cache;
    AssignmentFinder m_finder;
    // The quick answers. They are set only when all assigned roles grant the same rights, and a
    // role without time limits is assigned to all directory users or to all local users.
    std::optional<SysRights> m_rightsOfEveryUser;
    std::optional<SysRights> m_rightsOfEveryLocalUser;
    bool m_anyRestrictedShell = false;
    bool m_noTimeLimits = false;
};

}  // namespace zorv::sam
