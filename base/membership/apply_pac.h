// Writes what a PAC says into the user's object: the groups, the password times, and through them
// the system rights. With `CacheOps::store` the cached copy follows.
#pragma once

#include <krb5.h>

#include <cstdint>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"
#include "base/tickets/pac.h"

namespace zorv {

// What becomes of "_MSPAMTGTExpireTime", the time at which time-limited memberships are read anew.
enum class TicketExpiryOp { OP_NONE = 0, OP_UPDATE = 1, OP_DELETE = 2 };

struct PacUpdateOptions {
    // No controller is asked to confirm the PAC, whatever `krb5.pac.validation` says.
    bool skipValidation = false;
    // The PAC's groups replace the user's.
    bool updateGroups = false;
    // They are also kept as those of a smart-card logon, until `tktExpTime`.
    bool updateGroupsPkinit = false;
    TicketExpiryOp PACTktExpTimeOp = TicketExpiryOp::OP_NONE;
    // The end of the ticket, in seconds since 1970.
    int64_t tktExpTime = 0;
};

enum class PacResult {
    applied,
    // The ticket has no PAC that can be trusted. The user is unchanged.
    none,
    // The PAC is genuine, but describes an account with another SID. The user is unchanged.
    otherAccount,
};

// Applies the PAC of a decrypted ticket for this host. When `krb5.pac.validation` is "enforced",
// throws BaseException 1042 unless a controller confirms the PAC; only tickets from a Kerberos
// realm outside Active Directory may then have none. Other failures are logged.
PacResult parsePACInfo(krb5_context context, const ADObject& user, const krb5_ticket& ticket,
                       const PacUpdateOptions& options, CacheOps ops);

// The last step of the above, for a PAC that is known to be signed for this host and to be the
// user's. Returns false when a controller has refused it, and throws as above.
bool validatePACAndUpdateUser(const ADObject& user, const PacInfo& pac,
                              const PacUpdateOptions& options, CacheOps ops);

// Whether the PAC describes the user. An object without a SID is taken at its name.
bool isPacOf(const ADObject& user, const PacInfo& pac);

// Whether the user's cached copy is changed in place, or stored anew with its indexes.
enum class PacStore { justUpdate, anew };

// Applies logon information that is known to be genuine and the user's. Logs failures.
void updateUserFromPAC(const ADObject& user, const PacInfo& pac, const PacUpdateOptions& options,
                       PacStore store, CacheOps ops);

// Reads the user's password times anew, from the PAC of an S4U2Self ticket. Without one they stay,
// unless `quorad.unknown.password.expire` says otherwise. Logs failures.
void refreshPwdTimes(const ADObject& user);

}  // namespace zorv
