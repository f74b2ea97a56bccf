#include "base/logon/rpc_users.h"

#include "base/domains/domain_queries.h"
#include "base/domains/joined_domain.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/logon/change_password.h"
#include "base/rpc/netlogon_service.h"
#include "base/rpc/rpc_error.h"
#include "base/trusts/ntlm_names.h"
#include "base/users/find.h"

namespace zorv {

static LogCategory logger("smb.rpc.rpcwrap");

static std::string ntlmDomainOf(const std::string& domain) {
    const NtlmDomainMap& names = ntlmDomainMap();
    if (names.getNtlmDomain(joinedDomainName()).empty()) {
        // The agent has not refreshed the domain list since it started without a controller.
        try {
            addDomainListToForestNTLMMap(requireJoinedDomain()->forest, nullptr);
        } catch (const ZORVException& e) {
            LOG(logger, DEBUG, "Failed to read the forest's NTLM names: %s", e.what());
        }
    }
    return names.getNtlmDomain(domain);
}

UserDomainInfo getUserDomainInfo(const std::string& name) {
    const std::string failure = "Unable to find user or host " + name;
    ADObject user = nullptr;
    try {
        user = findUserByName(name, defaultOps, ForeignUser::create);
    } catch (const ZORVException& e) {
        if (isBlockedName(e)) throw;
        LOG(logger, DEBUG, "Failed to find user or host '%s': %s", name.c_str(), e.what());
        throwRpcError(failure, winerror::NO_LOGON_SERVERS);
    }
    if (!isUsable(user)) throwRpcError(failure, ntstatus::NO_SUCH_USER);
    const std::string domain = DN::domainFromDN(user.dn());
    return {user, user.getString(PN::AD_SAMACCOUNTNAME), domain, ntlmDomainOf(domain)};
}

LogonResult NetLogonSamLogon(const std::string& name, std::string_view challenge,
                             std::string_view ntResponse, uint32_t parameterControl) {
    const UserDomainInfo account = getUserDomainInfo(name);
    // A controller takes an empty name for its own domain. There the right password would count as
    // wrong, and the password of a user with the same name would be right.
    if (account.ntlmDomain.empty())
        throwRpcError("The NTLM name of " + account.domain + " is not known",
                      winerror::NO_LOGON_SERVERS);
    return NetLogonSamLogon({.user = account.name,
                             .domain = account.ntlmDomain,
                             .challenge = std::string(challenge),
                             .ntResponse = Shredder(ntResponse),
                             .parameterControl = parameterControl});
}

uint32_t SamChangePasswordUser2(SamChgPwdUserParams change) {
    change.checkSizes();
    const UserDomainInfo account = getUserDomainInfo(change.user);
    change.user = account.name;
    const uint32_t status = SamChangePasswordUser(change, account.domain);
    if (status == ntstatus::SUCCESS) forgetOldPassword(account.user);
    return status;
}

}  // namespace zorv
