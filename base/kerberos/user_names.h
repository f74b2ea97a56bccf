// The names under which users of the directory are known to Kerberos.
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

// Look a user up by name or by uid. The result is null when the directory has no such user. Both
// throw BaseException NETWORK_ERROR when the directory could not be asked.
ADObject lookUpUser(const std::string& name);
ADObject lookUpUser(uid_t uid);

// Returns `text` with a backslash before each "@", "/" and backslash.
std::string escapePrincipalComponent(std::string_view text);

// Returns the escaped realm of `name`. A name without a realm gets `defaultRealm`, or else the
// joined domain.
std::string getPrincipalRealm(const std::string& name, std::string_view defaultRealm = {});

// Returns the principal that the user logs on as. A Kerberos identity in altSecurityIdentities (an
// MIT realm) comes first. Otherwise the result is "sAMAccountName@DOMAIN", or without `useSAM` the
// userPrincipalName if its suffix is the user's domain. A null `user` is first looked up by `name`.
// Throws BaseException NOT_FOUND when there is no such user.
std::string getKerberosNameByNameType(const std::string& name, ADObject& user, bool useSAM);
// Like `getKerberosNameByNameType`, with the form that `quorad.krb5.principal` chooses. The result
// is also stored in the user's attribute "_KerberosName".
std::string getKerberosName(const std::string& name, ADObject& user);
// Returns "sAMAccountName@DOMAIN", without escaping.
std::string getWinKerberosName(const ADObject& user);

}  // namespace zorv
