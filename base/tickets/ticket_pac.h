// The PAC of a ticket, as far as this host can vouch for it.
#pragma once

#include <krb5.h>

#include <optional>

#include "base/tickets/pac.h"

namespace zorv {

// Returns the PAC of a decrypted ticket for this host. Whoever asks for a ticket can have
// authorization data of their own put into it, so a PAC counts only when it is signed with a key of
// the host's keytab and names the ticket's client and logon time. Returns nothing when the ticket
// has no such PAC; the log says why. Throws when the keytab can't be read.
std::optional<PacInfo> verifiedPac(krb5_context context, const krb5_ticket& ticket);

}  // namespace zorv
