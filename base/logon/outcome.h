// The steps that all kinds of logon share once the KDC has answered.
#pragma once

#include <krb5.h>

#include "base/membership/apply_pac.h"

namespace zorv {

// The log category of logons and password changes.
inline constexpr char LOGON_LOG[] = "base.adagent.user";

// Throws BaseException NETWORK_ERROR when `code` says that no KDC could be asked.
void checkKdcAvailable(krb5_error_code code);

// Applies the PAC of a ticket that the user has just got for this host. `ticketEnd` is when the
// user's time-limited memberships must be read anew.
PacResult applyLogonPac(krb5_context context, const ADObject& user, const krb5_ticket& ticket,
                        krb5_timestamp ticketEnd);

// Lets the next look-up read the user anew, because the KDC has another account under the user's
// name, or none. The cached copy keeps its offline data, and serves during an outage. A placeholder
// stays as it is, since it can't be read.
void expireCachedCopy(const ADObject& user);

// Reads the user from a controller and caches it. Returns the same Unix identity of the account, or
// `user` itself when the directory no longer has it.
ADObject readUserAnew(const ADObject& user);

}  // namespace zorv
