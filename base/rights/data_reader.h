// Answers questions about roles from one cache file. rights.h says what each answer means.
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

// A reader serves one thread at a time and one state of the file. Its queries throw when the file
// or the user's local groups can't be read; drop the reader then.
class XRDataReader final {
public:
    // Throws when the file is no cache of the current version. In `readOnlyMode` the local groups
    // are those of the cache, even when /etc/group has changed.
    explicit XRDataReader(std::unique_ptr<XRCache> cache, bool readOnlyMode = false);

    bool pamAppOk(const UserContext& user, std::string_view application, ZoneStyle zone);
    bool isSandBoxed(const UserContext& user, Answer answer, ZoneStyle zone);
    int64_t nextCutoff(const UserContext& user);
    std::optional<SysRights> getSysRights(const UserContext& user, Answer answer);
    ADObjectList getRolesForUser(const UserContext& user, ZoneStyle zone);

    Assignments getAssignments(Roles roles);
    LocalAccountAssignments getAssignmentsForLocal(Roles roles);
    LocalAccountAssignments getAlwaysPermitLoginRAs();
    // 0 when the file has no time.
    int64_t getDBTime() { return m_cache->getDBTimeFromCache(); }

private:
    void findUniformRights();
    bool hasRow(std::string_view condition);
    bool hasOnlyRestrictedShells(const UserContext& user);

    const std::unique_ptr<XRCache> m_cache;
    AssignmentFinder m_finder;
    // What all assigned roles grant, when that is the same for all. It holds for every directory
    // user, or every local one, when they all have a role without time limits.
    std::optional<SysRights> m_rightsOfEveryUser;
    std::optional<SysRights> m_rightsOfEveryLocalUser;
    bool m_anyRestrictedShell = false;
    bool m_noTimeLimits = false;
};

}  // namespace zorv::sam
