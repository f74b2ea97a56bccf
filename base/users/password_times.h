// When a user's password may be changed and when it expires. The user object keeps both as file
// times: "_minPwdAge", "_maxPwdAge", and "_maxPwdAgeDisplay" for the expiry that is shown.
#pragma once

#include <cstdint>

#include "base/object/object.h"

namespace zorv {

// In place of a file time: the password never expires, or it isn't known when.
inline constexpr int64_t PASSWORD_TIME_NONE = -1;
// In "_maxPwdAgeDisplay": the account is marked so that its password never expires.
inline constexpr int64_t PASSWORD_TIME_EXEMPT = -2;

// Works out the times of a user who was just fetched, and reads the user's password settings
// object for that. Without that object the other sources of `maxPwage` and `minPwage` count.
void preparePasswordTimes(const ADObject& user);

// Records what a controller told at a logon or a password change. `secondsToExpiry` is -1 for a
// password that never expires, and less than that when the expiry is unknown. The user is stored in
// `cache` unless that is null.
void updatePasswordTimes(const ADObject& user, ZorvCache* cache, int64_t secondsToExpiry);

// Gives a user who has no "_maxPwdAgeDisplay" the value of "_maxPwdAge".
void ensureMaxPwdAgeDisplay(const ADObject& user);

}  // namespace zorv
