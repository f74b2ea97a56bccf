// The names under which users of the directory are known to Kerberos.
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

// Null when the directory has no such user. Throw BaseException NETWORK_ERROR when it could not be
// asked.
ADObject lookUpUser(const std::string& name);
ADObject lookUpUser(uid_t uid);

// With a backslash before "@", "/" and backslashes.
std::string escapePrincipalComponent(std::string_view text);

// The realm in the name, else `defaultRealm`, else the joined domain; escaped.
std::string getPrincipalRealm(const std::string& name, std::string_view defaultRealm = {});

// The principal that the user logs on as. `useSAM` takes the account name and its domain, unless
// the user belongs to an MIT realm; else it is the user principal name where that lies in the same
// domain. A null `user` is looked up by name first. Throws BaseException NOT_FOUND when there is no
// such user.
std::string getKerberosNameByNameType(const std::string& name, ADObject& user, bool useSAM);
// The same as configured; also kept in the user's "_KerberosName".
std::string getKerberosName(const std::string& name, ADObject& user);
// The account name, "@" and the domain, not escaped.
std::string getWinKerberosName(const ADObject& user);

}  // namespace zorv
