// The logon of a client that has authenticated to a service of this host with Kerberos or NTLM.
#pragma once

#include <string>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

struct KerberosUser {
    // The ticket's client. It fails `isUsable` when the ticket is good but the directory has no
    // such user.
    ADObject user;
    // The AP-REP for the client; empty unless the client asked for mutual authentication.
    std::string reply{};
};

// Accepts an AP-REQ, bare or in SPNEGO, for `service` ("HTTP") on this host, and applies its PAC.
// Throws BaseException for a malformed token or an unconfirmed PAC (see `parsePACInfo`), and
// SystemException with the Kerberos library's code for a ticket that is refused or replayed.
KerberosUser getKerberosUser(std::string_view token, const std::string& service);

// Finds the user of an NTLM logon that a controller has verified. `domain` is the client's, and may
// be empty. `validation` is the controller's answer, and is applied like a PAC unless it is empty.
// Throws BaseException NOT_FOUND when there is no such user, or when the user's SID is not that of
// the account that the controller verified.
ADObject getNTLMUser(const std::string& name, const std::string& domain,
                     std::string_view validation);

}  // namespace zorv
