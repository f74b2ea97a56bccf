// Users change their passwords, and administrators reset them, through a controller's Kerberos
// password service.
//
// These functions throw BaseException NOT_FOUND when there is no such user, and what
// `changeKrb5Password` throws when the controller refuses. Once the password has changed they no
// longer fail: when the logon with the new password fails, that password is assumed to expire in 14
// days.
#pragma once

#include <string>
#include <string_view>

#include "base/logon/password_logon.h"

namespace zorv {

// Changes the user's own password. Throws KerberosException when `oldPassword` is wrong. The result
// has a TGT for the new password, whose client is null when the KDC gave no TGT. This does not
// count as a logon, since the KDC may be unverified: call `getPlainTextUser` with the new password
// before letting the user in.
LoggedOnUser changeUserPassword(const std::string& name, std::string_view newPassword,
                                std::string_view oldPassword);

// Resets the password with the TGT in an administrator's credential cache, and returns the user.
ADObject setUserPassword(const std::string& name, std::string_view newPassword,
                         krb5_ccache adminCache);
// Resets the password with an administrator's name and password. Throws BaseException INVALID_USER
// when either is wrong, and BaseException NETWORK_ERROR when no KDC answers.
ADObject setUserPassword(const std::string& name, std::string_view newPassword,
                         const std::string& adminName, std::string_view adminPassword);

// Drops everything that was derived from the user's former password: the kept Kerberos keys, the
// prevalidation ticket, and the cached password hash of each of the account's Unix identities.
void forgetOldPassword(ADObject user);

}  // namespace zorv
