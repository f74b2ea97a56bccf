// What became of an LDAP operation, by its exception.
#pragma once

#include <exception>

namespace zorv {

// Whether no server could be reached, or none that was able to answer.
bool isConnectionFailure(const std::exception& error);
// Whether the server says that another one has to do it.
bool isLDAPReferralError(const std::exception& error);

}  // namespace zorv
