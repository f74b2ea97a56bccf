#include "base/rights/user_context.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/membership/user_groups.h"

namespace zorv::sam {

UserContext::UserContext(const ADObject& user, std::string principalKey)
    : key(std::move(principalKey)),
      unixName(user.getString(PN::ZORV_UNIXNAME)),
      gid(user.getString(PN::ZORV_GID)) {
    // A user of another forest has a SID as key. The GUID there is whatever that forest says.
    if (DN::isDN(key)) guid = user.guid();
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
