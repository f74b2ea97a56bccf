#include "base/rights/user_context.h"

#include "base/foundation/config_keys.h"
#include "base/membership/user_groups.h"

namespace zorv::sam {

UserContext::UserContext(const ADObject& user, std::string principalKey)
    : key(std::move(principalKey)),
      guid(user.guid()),
      unixName(user.getString(PN::ZORV_UNIXNAME)),
      gid(user.getString(PN::ZORV_GID)) {
    if (hasGroupList(user) && user.category() == "Person")
        groupSids = &user[PN::ZORV_GROUPSIDLIST].getValues();
    if (user.hasValue(PN::ZORV_SYSRIGHTS))
        knownSysRights = static_cast<uint32_t>(user[PN::ZORV_SYSRIGHTS].toInt64());
}

UserContext::UserContext(const LocalUser& user)
    : isLocal(true), key(user.name), unixName(user.name) {
    if (user.name == ALL_USERS) return;
    uid = user.uid;
    gid = user.gid;
}

}  // namespace zorv::sam
