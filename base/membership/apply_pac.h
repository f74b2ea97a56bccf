// Copies the groups and password times of a PAC into a user object, and decides the user's system
// rights again. With `CacheOps::store` the cached copy is updated too.
#pragma once

#include <krb5.h>

#include <cstdint>

#include "base/cache/cache_ops.h"
#include "base/object/object.h"
#include "base/tickets/pac.h"

namespace zorv {

// What to do with "_MSPAMTGTExpireTime", the time at which time-limited memberships are read again.
enum class TicketExpiryOp { OP_NONE = 0, OP_UPDATE = 1, OP_DELETE = 2 };

struct PacUpdateOptions {
    // No controller is asked to confirm the PAC, whatever `krb5.pac.validation` says.
    bool skipValidation = false;
    // The PAC's groups replace the user's.
    bool updateGroups = false;
    // The groups are also saved as the groups of a smart-card logon, valid until `tktExpTime`.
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

// Applies the PAC of a decrypted ticket for this host. When `krb5.pac.validation` is "enforced", it
// throws BaseException `result::PAC_NOT_VALIDATED` unless a controller confirms the PAC; then only
// a ticket from a realm outside Active Directory may lack a PAC. Other failures are logged.
PacResult parsePACInfo(krb5_context context, const ADObject& user, const krb5_ticket& ticket,
                       const PacUpdateOptions& options, CacheOps ops);

// Has a controller validate the PAC, if that is configured, and applies it. The caller has checked
// that the PAC is signed for this host and belongs to `user`. Returns false when a controller
// refused the PAC, and throws as `parsePACInfo` does.
bool validatePACAndUpdateUser(const ADObject& user, const PacInfo& pac,
                              const PacUpdateOptions& options, CacheOps ops);

// Returns whether the PAC has the user's SID. Always true for a user object without a SID.
bool isPacOf(const ADObject& user, const PacInfo& pac);

// Whether only attributes of the cached user are updated, or its index entries too.
enum class PacStore { justUpdate, anew };

// Applies a PAC that is known to be genuine and to belong to `user`. Failures are logged.
void updateUserFromPAC(const ADObject& user, const PacInfo& pac, const PacUpdateOptions& options,
                       PacStore store, CacheOps ops);

// Reads the user's password times again from the PAC of an S4U2Self ticket. When no ticket can be
// had, the times stay, except that `quorad.unknown.password.expire` marks the password as never
// expiring. Failures are logged.
void refreshPwdTimes(const ADObject& user);

}  // namespace zorv
