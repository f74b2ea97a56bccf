#include "base/rpc/rpc_params.h"

#include "base/domains/joined_domain.h"
#include "base/domains/ntlm_domain_map.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/kerberos/fips.h"
#include "base/kerberos/keytab.h"
#include "base/kerberos/machine_credentials.h"
#include "base/locate/dc_info.h"
#include "base/system/host_names.h"

namespace zorv {

namespace {

LogCategory logger("smb.rpc.smbsession");

AuthType configuredAuthType() {
    // Indexed by the value of the key. Any other value means Kerberos.
    constexpr AuthType TYPES[] = {AuthType::none, AuthType::ntlm, AuthType::schannel};
    if (FIPSHelper::isStarted()) {
        LOG(logger, DEBUG, "FIPS Mode: Negotiate using SChannel RpcSec");
        return AuthType::schannel;
    }
    // A value that was mistyped must not turn authentication off.
    const auto value =
        parseNumber<int>(Props().getProperty(PN::QUORAD_NETLOGON_PACKET_SECURITY_TYPE));
    if (!value) return AuthType::schannel;
    return *value >= 0 && *value < std::ssize(TYPES) ? TYPES[*value] : AuthType::kerberos;
}

// Returns the domain's NetBIOS name. The agent learns that name only some time after its start, but
// each controller has reported it when it was located.
std::string netbiosNameOf(const std::string& domain, const std::string& server) {
    if (std::string name = ntlmDomainMap().getNtlmDomain(domain); !name.empty()) return name;
    const DCInfoPtr controller = getDCInfo(server, Sniff::never);
    return controller && equalNoCase(controller->domain, domain) ? upper(controller->nbDomain) : "";
}

}  // namespace

RPCParams RPCParams::initFromAgent(std::string server, std::string_view serverDomain) {
    return {
        .serverDnsName = server,
        .adDomain = upper(serverDomain),
        .domain = netbiosNameOf(requireJoinedDomain()->domain, server),
        .localHostName = upper(preWin2kHostName()),
        .credential = {getMachineCCacheName(), gic_with_keytab_callback, getComputerPrincipal()},
        .authType = configuredAuthType()};
}

}  // namespace zorv
