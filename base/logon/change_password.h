// Users change their passwords, and administrators reset them, through a controller's Kerberos
// password service.
//
// These functions throw BaseException NOT_FOUND when there is no such user, and what
// `changeKrb5Password` throws when the controller refuses. Once the password has changed they no
// longer fail: when it can't be tried, the user is taken to have 14 days until it expires.
#pragma once

#include <string>
#include <string_view>

#include "base/logon/password_logon.h"

namespace zorv {

// A wrong old password is a KerberosException. The result's TGT is one for the new password; its
// client is null when the KDC gave none. This is no logon, since the KDC need not have proven
// itself: call `getPlainTextUser` with the new password before letting the user in.
LoggedOnUser changeUserPassword(const std::string& name, std::string_view newPassword,
                                std::string_view oldPassword);

// Resets the password with the TGT in an administrator's credential cache, and returns the user.
ADObject setUserPassword(const std::string& name, std::string_view newPassword,
                         krb5_ccache adminCache);
// The same with an administrator's password. Throws BaseException INVALID_USER when that or the
// administrator's name is wrong, and BaseException NETWORK_ERROR when no KDC answers.
ADObject setUserPassword(const std::string& name, std::string_view newPassword,
                         const std::string& adminName, std::string_view adminPassword);

// Drops what the user's former password could still be checked against or used with: the kept
// keys, the ticket of prevalidation and the cached hash.
void forgetOldPassword(ADObject user);

}  // namespace zorv
