// Tickets in a user's name that this computer gets with its own TGT, without the user's password
// ([MS-SFU]). They are never stored in the computer's credential cache. All functions throw
// KerberosException.
#pragma once

#include <string>

#include "base/kerberos/context.h"
#include "base/object/object.h"

namespace zorv {

// S4U2Self: returns a forwardable ticket in the user's name for this computer's account. The cache
// `ccacheName` holds the computer's TGT.
KerberosCreds getS4Ucred(krb5_context context, ADObject user, const std::string& ccacheName);

// Like `getS4Ucred` with the agent's credential cache, but returns the ticket decrypted with the
// host's keytab. The ticket carries the user's PAC.
KerberosTicket getS4U2Self(krb5_context context, const ADObject& user);

// S4U2Proxy: the user's ticket for the principal `targetService`. The directory must allow this
// computer to delegate to that service.
KerberosCreds getS4U2Proxy(krb5_context context, const ADObject& user,
                           const std::string& targetService);

}  // namespace zorv
