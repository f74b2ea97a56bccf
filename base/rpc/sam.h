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

    // Needs no handle. Returns the controller's status.
    uint32_t changePasswordUser(std::string_view server, const SamChgPwdUserParams& change);

    // The server, and then one of its domains. Closing what is not open does nothing.
    void connect(std::string_view server, uint32_t desiredAccess);
    void close() { closePolicyHandle(); }
    void openDomain(uint32_t desiredAccess, const SID& domain);
    void closeDomain();

    // Accounts of that domain, by their relative ids.
    uint32_t lookupNamesInDomain(std::string_view name);
    struct NewUser {
        uint32_t grantedAccess;
        uint32_t relativeId;
    };
    NewUser createUser2(std::string_view name, uint32_t accountType, uint32_t desiredAccess);
    PolicyHandle openUser(uint32_t relativeId, uint32_t desiredAccess);
    void closeUser(const PolicyHandle& user);

    // The account control bits, in the numbering of SAMR (USER_CONTROL_INFORMATION).
    uint32_t queryInformationUser(const PolicyHandle& user);
    void setUserInformation(const PolicyHandle& user, uint32_t accountControl);

private:
    // Returns the reply; `operation` is for the message of the exception.
    NetBuf call(const char* operation, uint16_t opnum, const NetBuf& request);

    std::optional<PolicyHandle> m_domain;
};

}  // namespace zorv
