// Keeps a user's password times as Windows file times: "_minPwdAge" is the earliest time of the
// next change, "_maxPwdAge" the time of expiry, and "_maxPwdAgeDisplay" the expiry that is shown to
// the user.
#pragma once

#include <cstdint>

#include "base/object/object.h"

namespace zorv {

// As a password time, this means that the password never expires or that the time is unknown.
inline constexpr int64_t PASSWORD_TIME_NONE = -1;
// In "_maxPwdAgeDisplay", this means that the account has the flag "password never expires".
inline constexpr int64_t PASSWORD_TIME_EXEMPT = -2;

// Computes the password times of a user that was just fetched. It reads the user's password
// settings object, if there is one; a failure to read it is only logged.
void preparePasswordTimes(const ADObject& user);

// Records the password expiry that a controller reported at a logon or a password change.
// `secondsToExpiry` is -1 for a password that never expires, and below -1 when the expiry is
// unknown. The user is stored in `cache` unless `cache` is null.
void updatePasswordTimes(const ADObject& user, ZorvCache* cache, int64_t secondsToExpiry);

// Sets "_maxPwdAgeDisplay" to the value of "_maxPwdAge", unless it is set already.
void ensureMaxPwdAgeDisplay(const ADObject& user);

}  // namespace zorv
