// The client of a controller's NETLOGON interface ([MS-NRPC]). Most callers should use the
// functions of netlogon_service.h, which keep a client between calls.
//
// The calls return the controller's status, or ACCESS_DENIED when its authenticator is wrong. They
// throw as RPCClient does, and RPCException INVALID_PARAMETER for arguments that can't be sent.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/rpc/netlogon_credentials.h"
#include "base/rpc/netlogon_stubs.h"
#include "base/rpc/rpc_client.h"

namespace zorv {

class NetLogon final : public RPCClient {
public:
    using RPCClient::RPCClient;

    // `logon` sets up the secure channel of the computer's account, whose NT hash is `machineKey`.
    // That ends the computer's previous channel with this controller. AES is always added to
    // `negotiateFlags`. Throws RPCException: TRUSTED_RELATIONSHIP_FAILURE for a wrong key,
    // NOT_SUPPORTED when the controller has no AES.
    enum class Authenticate : uint16_t { version2 = 15, version3 = 26 };
    void logon(std::string_view server, std::string_view computer, std::string_view machineKey,
               uint32_t negotiateFlags, Authenticate version = Authenticate::version3);

    // Calls that need the secure channel

    const Shredder& sessionKey() const { return m_credentials.value().sessionKey(); }
    // Throws unless the controller answers, and still has this channel's session key.
    void confirmChannel();
    LogonResult samLogonNetworkLogon(const NetworkLogon& logon);
    LogonResult samLogonGenericInfo(std::string_view package, std::string_view domain,
                                    std::string_view logonData);
    uint32_t getDomainInfo(const WorkstationInfo& workstation);

    // Calls that need no secure channel. Their results are empty unless the status is 0.

    struct DcNameResult {
        uint32_t status;
        DomainControllerInfo controller{};
    };
    // Asks `server` to locate a controller of `domain`. An empty `site` means any site.
    DcNameResult getDcNameEx2(std::string_view server, std::string_view domain,
                              std::string_view site, uint32_t flags);

    struct TrustsResult {
        uint32_t status;
        ADObjectList trusts{};
    };
    TrustsResult getDomainTrusts(std::string_view server);

private:
    std::string requestChallenge(std::string_view clientChallenge);
    void authenticate(const NetLogonCredentials& credentials, std::string_view clientChallenge,
                      std::string_view serverChallenge, uint32_t negotiateFlags,
                      Authenticate version);

    // Chooses the logon operation. Calls that the secure channel protects need no authenticators.
    LogonCall logonCall() const {
        return authType() == AuthType::schannel ? LogonCall::samLogonEx : LogonCall::samLogon;
    }
    struct LogonReply {
        uint32_t status;
        // The reply from the return authenticator's pointer on. When the reply has no
        // authenticator, zeros stand in its place.
        std::string stub;
    };
    LogonReply samLogon(const NetBuf& logonInformation, uint16_t validationLevel);
    // Returns a new request that holds the names of the controller and this computer, the next
    // authenticator, and room for the return authenticator.
    NetBuf startAuthenticatedRequest();
    // The reply's status, or ACCESS_DENIED for a success with a wrong return authenticator.
    uint32_t checkedStatus(std::string_view reply, size_t credentialAt) const;

    // The controller's name, preceded by two backslashes.
    std::string m_primaryName;
    std::string m_computerName;
    std::optional<NetLogonCredentials> m_credentials;
};

}  // namespace zorv
