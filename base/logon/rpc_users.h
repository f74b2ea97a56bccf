// The calls of NETLOGON and SAMR for a user who is named in any form that `findUserByName` knows.
//
// They throw RPCException NO_SUCH_USER when there is no such user, RPCException NO_LOGON_SERVERS
// when the directory could not be asked or, for a logon, doesn't tell the NetBIOS name of the
// user's domain, and BaseException NAME_BLOCKED for a blocked name.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/object/object.h"
#include "base/rpc/netlogon_types.h"
#include "base/rpc/sam_service.h"

namespace zorv {

struct UserDomainInfo {
    ADObject user;
    // The sAMAccountName.
    std::string name;
    // The DNS name and the NetBIOS name of the account's domain. `ntlmDomain` is empty when the
    // NetBIOS name is unknown.
    std::string domain;
    std::string ntlmDomain;
};
UserDomainInfo getUserDomainInfo(const std::string& name);

// Has a controller check the user's NTLM response to `challenge`. Pass the result's validation
// information to `getNTLMUser`.
LogonResult NetLogonSamLogon(const std::string& name, std::string_view challenge,
                             std::string_view ntResponse, uint32_t parameterControl);

// Changes the password of the user that `change.user` names, and returns the controller's status.
uint32_t SamChangePasswordUser2(SamChgPwdUserParams change);

}  // namespace zorv
