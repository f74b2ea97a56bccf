// The client of a controller's SAMR interface ([MS-SAMR]). Except for `changePasswordUser`, a call
// that the controller refuses throws RPCException with its status.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/foundation/sid.h"
#include "base/rpc/rpc_client.h"
#include "base/rpc/sam_service.h"

namespace zorv {

class SAM final : public RPCClient {
public:
    using RPCClient::RPCClient;

    // Changes a user's password and returns the controller's status. Needs no open handle.
    uint32_t changePasswordUser(std::string_view server, const SamChgPwdUserParams& change);

    // `connect` opens the server, and `openDomain` then opens one of its domains. Closing a handle
    // that is not open does nothing.
    void connect(std::string_view server, uint32_t desiredAccess);
    void close() { closePolicyHandle(); }
    void openDomain(uint32_t desiredAccess, const SID& domain);
    void closeDomain();

    // Calls on the accounts of the open domain. `lookupNamesInDomain` returns an account's relative
    // id.
    uint32_t lookupNamesInDomain(std::string_view name);
    struct NewUser {
        uint32_t grantedAccess;
        uint32_t relativeId;
    };
    NewUser createUser2(std::string_view name, uint32_t accountType, uint32_t desiredAccess);
    PolicyHandle openUser(uint32_t relativeId, uint32_t desiredAccess);
    void closeUser(const PolicyHandle& user);

    // Read and write the account control bits, in the numbering of SAMR (USER_CONTROL_INFORMATION).
    uint32_t queryInformationUser(const PolicyHandle& user);
    void setUserInformation(const PolicyHandle& user, uint32_t accountControl);

private:
    // Makes the call and returns the reply. `operation` names the call in the exception's message.
    NetBuf call(const char* operation, uint16_t opnum, const NetBuf& request);

    std::optional<PolicyHandle> m_domain;
};

}  // namespace zorv
