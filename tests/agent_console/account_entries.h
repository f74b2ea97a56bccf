// Users and groups as `getent` shows them, and what decides a user's login.
#pragma once

#include <string>

#include "base/access/pam_lists.h"
#include "base/access/user_access.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/result_codes.h"
#include "base/membership/group_members.h"
#include "base/users/account_state.h"
#include "base/users/find.h"

namespace zorv {

inline bool isUnixObject(const ADObject& object) {
    return isUsable(object) && object.hasValue(PN::ZORV_UNIXNAME);
}

// Empty when `user` is no Unix user.
inline std::string passwdEntry(const ADObject& user) {
    if (!isUnixObject(user)) return {};
    std::string entry = user.getString(PN::ZORV_UNIXNAME) + ":x";
    for (const char* field :
         {PN::ZORV_UID, PN::ZORV_GID, PN::ZORV_GECOS, PN::ZORV_HOMEDIRECTORY, PN::ZORV_LOGINSHELL})
        entry.append(":").append(user.getString(field));
    return entry;
}

// Empty when `group` is no Unix group. Throws when its members can't be told.
inline std::string groupEntry(const ADObject& group) {
    if (!isUnixObject(group)) return {};
    if (!checkMembershipRefresh(group, defaultOps))
        throw BaseException("The group's members cannot be fetched", result::NETWORK_ERROR);
    return group.getString(PN::ZORV_UNIXNAME) + ":x:" + group.getString(PN::ZORV_GID) + ":" +
           joinStrings(group[PN::ZORV_MEMBERS], ",");
}

inline std::string passwdEntryByName(const std::string& name) {
    return passwdEntry(findUserByName(name, defaultOps, ForeignUser::no, UnixOnly::yes));
}
inline std::string groupEntryByName(const std::string& name) {
    return groupEntry(findGroupByName(name, PrivateGroups::include));
}

// One line for each fact.
inline std::string accessReport(const ADObject& user) {
    const auto yesOrNo = [](bool fact) { return fact ? "yes" : "no"; };
    const bool visible = isUnixObject(user) && isUserVisible(user, defaultOps);
    const unsigned rights = visible ? user.getUInt(PN::ZORV_SYSRIGHTS, 0) : 0;
    const Revocation state = mapKrbRevokedError(user);
    return VS(
        "visible: %s\nsystem rights: 0x%x\nallowed by the PAM lists: %s\n"
        "multi-factor required: %s\naccount state: %s\n",
        yesOrNo(visible), rights, yesOrNo(IsUserAllowed(user)),
        yesOrNo(rights & SYSRIGHT_MFA_REQUIRED),
        state.code == result::UNKNOWN_ERROR ? "normal" : std::string(state.reason).c_str());
}

}  // namespace zorv
