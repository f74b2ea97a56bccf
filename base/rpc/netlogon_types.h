// The arguments and results of the calls of the NETLOGON interface ([MS-NRPC]).
#pragma once

#include <cstdint>
#include <string>

#include "base/foundation/guid.h"
#include "base/foundation/shredder.h"

namespace zorv {

// An NTLM logon that a client has made to a service of this host.
struct NetworkLogon {
    // The account's sAMAccountName, and the NetBIOS name of its domain.
    std::string user{};
    std::string domain{};
    // The service's challenge of 8 bytes, and the client's response of at least 24 bytes.
    std::string challenge{};
    Shredder ntResponse{};
    // The MSV1_0 flags, such as the flag that admits computer accounts.
    uint32_t parameterControl = 0;
};

struct LogonResult {
    // An NTSTATUS or a Win32 code (base/smb/nt_status.h). The other fields are empty unless the
    // status is 0.
    uint32_t status = 0;
    // After a network logon, the controller's answer for `parseValidationInfo`, with
    // NETLOGON_VALIDATION_SAM_INFO2 at byte 24. After a generic logon, the package's answer.
    std::string validation{};
    // After a network logon, the session key of 16 bytes that the client has computed too.
    Shredder userSessionKey{};
};

// What a host tells the controller about itself.
struct WorkstationInfo {
    std::string dnsHostName{};
    std::string siteName{};
    std::string osName{};
    // The fields of OSVERSIONINFOEXW.
    uint32_t majorVersion = 0;
    uint32_t minorVersion = 0;
    uint32_t buildNumber = 0;
    uint32_t platformId = 0;
    // Only its first 127 characters are sent.
    std::string servicePack{};
    uint16_t servicePackMajor = 0;
    uint16_t servicePackMinor = 0;
    uint16_t suiteMask = 0;
    uint8_t productType = 0;
    uint8_t reserved = 0;
};

// A controller as another controller describes it (DOMAIN_CONTROLLER_INFOW).
struct DomainControllerInfo {
    // Both begin with two backslashes.
    std::string controllerName{};
    std::string controllerAddress{};
    uint32_t addressType = 0;
    Guid domainGuid{};
    std::string domainName{};
    std::string forestName{};
    // DSFlag values.
    uint32_t flags = 0;
    std::string controllerSite{};
    std::string clientSite{};
};

}  // namespace zorv
