// Verifies that a TGT came from the domain's real KDC. A spoofed KDC can accept any password, but
// only the real KDC can issue a ticket that this host's keytab decrypts.
#pragma once

#include <string>

#include "base/kerberos/context.h"

namespace zorv {

// Gets a ticket for this host with the TGT of `principal`, and returns it decrypted with the host's
// keytab. Returns null when `krb5.verify.credentials` turns the verification off. Throws
// KerberosException when the verification fails, and IOException when the host can't have such a
// keytab.
KerberosTicket verifyCredentials(KerberosContext& context, const krb5_creds& tgt,
                                 const std::string& principal);

}  // namespace zorv
