// What the state of a directory account means for a logon. The answers come from the user object
// and the configuration alone; nothing here asks the directory.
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

// Whether the user's roles asked for the restricted shell when that was last decided.
inline constexpr char SANDBOXED_ATTRIBUTE[] = "_Sandboxed";

// The age or duration that has no end.
inline constexpr int64_t FOREVER = -1;

// Whether "userAccountControl" has one of these bits.
bool hasAccountFlag(const ADObject& user, unsigned flags);

// False for a user whose roles grant SYSRIGHT_IGNORE_DISABLED.
bool accountDisabled(const ADObject& user);
bool accountExpired(const ADObject& user);
bool accountLockedOut(const ADObject& user);
// Also true for a password that must be changed at the next logon.
bool passwordExpired(const ADObject& user);
// Whether the user's logon hours exclude the present hour.
bool logonHoursRestricted(const ADObject& user);
// Whether the user has a list of workstations that lacks this host.
bool workstationRestricted(const ADObject& user);

// The password policy of the user: that of the password settings object, else what the user's
// password times tell, else the domain's as configured. Times are seconds, or FOREVER.
int64_t maxPwage(const ADObject& user);
int64_t minPwage(const ADObject& user);
// 0 lasts until an administrator unlocks the account.
int64_t getLockoutDuration(const ADObject& user);
// The number of failed logons that lock the account.
int getLockoutBadCount(const ADObject& user);

struct Revocation {
    // A result code.
    int code;
    std::string_view reason;
};
// Explains a KDC's "credentials have been revoked" by the first condition above that holds for the
// user. The code is 1003 when none holds.
Revocation mapKrbRevokedError(const ADObject& user);

enum class PacValidation { disabled = 0, enabled = 1, enforced = 2 };
// The setting `krb5.pac.validation`.
PacValidation getPacValidationMode();
std::string_view pacValidationModeName(PacValidation mode);

}  // namespace zorv
