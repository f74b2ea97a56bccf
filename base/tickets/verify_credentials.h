// The proof that a TGT came from the domain's real KDC. Anybody who answers in the KDC's place can
// accept any password; only the real one can make a ticket that this host's keytab decrypts.
#pragma once

#include <string>

#include "base/kerberos/context.h"

namespace zorv {

// Gets a ticket for this host with the TGT of `principal`, and returns it decrypted with the host's
// keytab. The result is null when `krb5.verify.credentials` switches the test off. Throws
// KerberosException when the test fails, and IOException when there can't be such a keytab.
KerberosTicket verifyCredentials(KerberosContext& context, const krb5_creds& tgt,
                                 const std::string& principal);

}  // namespace zorv
