// The logon of a directory user with a password.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/kerberos/context.h"
#include "base/object/object.h"

namespace zorv {

// A user and the user's new TGT.
struct LoggedOnUser {
    // The context that `tgt` belongs to. Being const, it can't be replaced under the TGT.
    const std::unique_ptr<KerberosContext> context;
    KerberosCreds tgt;
    ADObject user;
};

// Has the user's KDC check the password, has that KDC prove itself (`verifyCredentials`), and then
// applies the user's PAC and keeps the user's key. `user` is the object that the caller has found
// for `name`; when the account is revoked or its password has expired, it is replaced by a fresh
// copy.
//
// Throws BaseException with the reason as its code:
//
//   INVALID_USER, INVALID_PASSWORD, PASSWORD_EXPIRED
//   ACCOUNT_DISABLED, ACCOUNT_LOCKED and the other answers of `mapKrbRevokedError`
//   NETWORK_ERROR      no KDC answered or proved itself; the caller may turn to offline data
//   PAC_NOT_VALIDATED  see `parsePACInfo`
//
// Throws KerberosException for any other refusal, and when the KDC fails the proof.
LoggedOnUser getPlainTextUser(const std::string& name, std::string_view password, ADObject& user);

}  // namespace zorv
