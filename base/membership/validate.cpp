#include "base/membership/validate.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/membership/user_groups.h"
#include "base/object/unix_id.h"
#include "base/users/attributes.h"
#include "base/users/find.h"

namespace zorv {

namespace {

LogCategory logger("base.aduser");

constexpr const char* KIND_NAMES[] = {"unix", "windows", "windows or unix"};

ADObject findGroup(const std::string& name, GroupKind kind, CacheOps ops) {
    if (kind == GroupKind::windowsName) return findGroupByADName(name, ops);
    if (kind == GroupKind::either) return findGroupByName(name, PrivateGroups::include, ops);
    return findGroupByUnixName(name, PrivateGroups::include, ops);
}

bool haveSameGid(const ADObject& user, const ADObject& group) {
    const auto gid = getUnixId(user, PN::ZORV_GID);
    return gid && gid == getUnixId(group, PN::ZORV_GID);
}

bool isExcludedByOverride(const ADObject& user, const ADObject& group) {
    return group.getBool(PN::ZORV_MEMBERSHIPOVER, false) &&
           !hasValue(group, PN::ZORV_MEMBERS, user.getString(PN::ZORV_UNIXNAME));
}

}  // namespace

bool internalValidateUserGroup(const ADObject& user, const std::vector<std::string>& groups,
                               GroupKind kind, PrimaryGid gid, CacheOps ops) {
    const std::string account = user.getString(PN::AD_SAMACCOUNTNAME);
    LOG(logger, DEBUG, "Validating %s is member one of the %s group(s) %s", account.c_str(),
        KIND_NAMES[static_cast<int>(kind)], joinStrings(groups, " ").c_str());
    fetchGroups(user, ops);

    bool anyGroupExists = false;
    for (const std::string& name : groups) {
        const ADObject group = findGroup(name, kind, ops);
        if (!isUsable(group)) continue;
        anyGroupExists = true;
        if (gid == PrimaryGid::counts && haveSameGid(user, group)) {
            LOG(logger, DEBUG, "%s is a member one of the group %s by its GID", account.c_str(),
                name.c_str());
            return true;
        }
        if (!hasValue(user, PN::ZORV_GROUPSIDLIST, group.sid().toMSString())) continue;
        if (kind == GroupKind::unixName && isExcludedByOverride(user, group)) {
            LOG(logger, DEBUG,
                "Although %s is a member of group %s, it was rejected because of group overrides ",
                account.c_str(), name.c_str());
            continue;
        }
        LOG(logger, DEBUG, "%s is a member one of the group %s", account.c_str(), name.c_str());
        return true;
    }
    if (anyGroupExists) requireGroups(user);
    LOG(logger, DEBUG, "%s is NOT a member one of the group(s)", account.c_str());
    return false;
}

bool isUserInGroups(const std::string& name, const std::vector<std::string>& groups, GroupKind kind,
                    CacheOps ops) {
    const ADObject user = findUserByName(name, ops);
    return isUsable(user) && validateUserGroup(user, groups, kind, ops);
}

}  // namespace zorv
