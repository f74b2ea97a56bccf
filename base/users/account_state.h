// Tells whether a directory account is disabled, expired, locked or restricted, and which password
// policy applies to it. These functions read only the user object and the configuration; they never
// ask the directory.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

// Bits of "userAccountControl".
inline constexpr unsigned UAC_ACCOUNT_DISABLED = 0x2;
inline constexpr unsigned UAC_LOCKED_OUT = 0x10;
inline constexpr unsigned UAC_PASSWORD_NEVER_EXPIRES = 0x10000;
inline constexpr unsigned UAC_SMARTCARD_REQUIRED = 0x40000;

// Bits of "_SysRights".
inline constexpr uint32_t SYSRIGHT_PASSWORD_LOGIN = 0x01;
inline constexpr uint32_t SYSRIGHT_NON_PASSWORD_LOGIN = 0x02;
inline constexpr uint32_t SYSRIGHT_IGNORE_DISABLED = 0x04;
inline constexpr uint32_t SYSRIGHT_ALWAYS_PERMIT_LOGIN = 0x40;
inline constexpr uint32_t SYSRIGHT_MFA_REQUIRED = 0x200;

// The values of "_ZoneVisible".
inline constexpr int ZONE_VISIBLE = 1;
inline constexpr int ZONE_INVISIBLE = 2;

// This attribute records the last decision on whether the user gets the restricted shell.
inline constexpr char SANDBOXED_ATTRIBUTE[] = "_Sandboxed";

// An age or a duration that never ends.
inline constexpr int64_t FOREVER = -1;

// Returns whether "userAccountControl" has any of the bits in `flags`.
bool hasAccountFlag(const ADObject& user, unsigned flags);

// Returns whether the account is disabled. Always false for a user whose roles grant
// SYSRIGHT_IGNORE_DISABLED.
bool accountDisabled(const ADObject& user);
bool accountExpired(const ADObject& user);
bool accountLockedOut(const ADObject& user);
// Returns whether the password has expired or must be changed at the next logon.
bool passwordExpired(const ADObject& user);
// Returns whether the user's logon hours exclude the present hour.
bool logonHoursRestricted(const ADObject& user);
// Returns whether the user may log on only to certain workstations, and this host is not listed.
bool workstationRestricted(const ADObject& user);

// Return the maximum and the minimum password age in seconds, or FOREVER. The value comes from the
// user's password settings object, else from the user's password times, else from the domain policy
// in the configuration.
int64_t maxPwage(const ADObject& user);
int64_t minPwage(const ADObject& user);
// Returns how many seconds a lockout lasts. 0 means until an administrator unlocks the account.
int64_t getLockoutDuration(const ADObject& user);
// Returns the number of failed logons after which the account is locked.
int getLockoutBadCount(const ADObject& user);

struct Revocation {
    // A code of foundation/result_codes.h.
    int code;
    std::string_view reason;
};
// Finds the reason for a KDC's "credentials have been revoked": the account is locked, disabled or
// expired, the password has expired, or logon hours or workstations forbid the logon. The first of
// these that holds is returned, or `result::UNKNOWN_ERROR` when none does.
Revocation mapKrbRevokedError(const ADObject& user);

enum class PacValidation { disabled = 0, enabled = 1, enforced = 2 };
// Returns the setting `krb5.pac.validation`. An unknown value means `disabled`.
PacValidation getPacValidationMode();
std::string_view pacValidationModeName(PacValidation mode);

}  // namespace zorv
