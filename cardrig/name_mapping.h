// The values of a user's `altSecurityIdentities`, each of which names a certificate that the user
// may log on with: "X509:<I>DC=test,CN=Authority<S>DC=test,CN=ann". The issuer may be left out.
#pragma once

#include <string>
#include <string_view>

#include "cardrig/certificate.h"

namespace smartcard {

// Whether `mapping` names the certificate's subject, and its issuer where it names one. Names are
// compared attribute by attribute, without regard to case.
bool mappingMatches(std::string_view mapping, const Certificate& certificate);

// Returns the `altSecurityIdentities` value that names the certificate by issuer and subject.
std::string mappingOf(const Certificate& certificate);

}  // namespace smartcard
