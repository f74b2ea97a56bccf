// Classifies the exceptions of LDAP operations.
#pragma once

#include <exception>

namespace zorv {

// Whether the directory could not be asked: DNS, the KDC or the server was unreachable, or the
// server was busy or too slow.
bool isConnectionFailure(const std::exception& error);
// Whether the server answered with a referral to another server.
bool isLDAPReferralError(const std::exception& error);

}  // namespace zorv
