// Extracts the PAC from a ticket and verifies it with the host's keytab.
#pragma once

#include <krb5.h>

#include <optional>

#include "base/tickets/pac.h"

namespace zorv {

// Returns the PAC of a decrypted ticket for this host. A client can have the KDC put arbitrary
// authorization data into a ticket, so a PAC counts only when it is signed with a key of the host's
// keytab and names the ticket's client and logon time. Returns nothing, and logs why, when the
// ticket has no such PAC. Throws when the keytab can't be read.
std::optional<PacInfo> verifiedPac(krb5_context context, const krb5_ticket& ticket);

}  // namespace zorv
