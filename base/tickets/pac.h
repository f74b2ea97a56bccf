// The Privilege Attribute Certificate (PAC, [MS-PAC]): what a domain controller says about a user
// in a Kerberos ticket. The answer to an NTLM logon carries the same logon information.
//
// This file only decodes, and checks no signature. Use `verifiedPac` for a PAC that can be trusted.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/foundation/sid.h"

namespace zorv {

struct PacSignature {
    // A Kerberos checksum type.
    int32_t SignatureType = 0;
    // The checksum's bytes; empty when they could not be read.
    std::string Signature{};
    // Identifies the read-only controller that signed; 0 when a writable controller signed.
    uint16_t RODCIdentifier = 0;
};

// The fields have the names of KERB_VALIDATION_INFO. Times are Windows file times.
struct PacInfo {
    int64_t LogonTime = 0;
    int64_t LogoffTime = 0;
    int64_t KickoffTime = 0;
    int64_t PasswordLastSet = 0;
    int64_t PasswordCanChange = 0;
    int64_t PasswordMustChange = 0;
    std::string EffectiveName{};
    std::string FullName{};
    std::string LogonScript{};
    std::string ProfilePath{};
    std::string HomeDirectory{};
    std::string HomeDirectoryDrive{};
    uint16_t LogonCount = 0;
    uint16_t BadPasswordCount = 0;
    uint32_t UserID = 0;
    uint32_t UserFlags = 0;
    uint32_t PrimaryGroupId = 0;
    std::string LogonServer{};
    std::string LogonDomainName{};
    SID LogonDomainSid{};
    uint32_t UserAccountControl = 0;
    uint32_t SidCount = 0;
    SID ResourceGroupDomainSid{};
    uint32_t ResourceGroupCount = 0;
    // The groups of the account's domain, the extra SIDs, then the groups of the resource domain.
    std::vector<SID> GroupSids{};
    // The user's SID, set only when `UserID` is 0. Use `accountSid`, which covers both cases.
    SID UserSID{};
    PacSignature ServerSignature{};
    PacSignature KdcSignature{};

    // The SID of the user whom the PAC describes; empty when it has no logon information.
    SID accountSid() const;
    // The KERB_VERIFY_PAC_REQUEST ([MS-APDS]) with which a controller checks the KDC's signature.
    std::string getVerifyPacRequest() const;
};

// The functions below take untrusted input and throw BadDataException when it is malformed.
namespace PacParser {

// Returns the bytes of the PAC inside `element`, the contents of a ticket's AD-IF-RELEVANT element.
std::string_view findPac(std::string_view element);
PacInfo parsePac(std::string_view pac);
inline PacInfo parseAuthorizationData(std::string_view element) {
    return parsePac(findPac(element));
}

// Decodes the answer to NetrLogonSamLogon with validation level 3, return authenticator included.
PacInfo parseValidationInfo(std::string_view validation);

}  // namespace PacParser

}  // namespace zorv
