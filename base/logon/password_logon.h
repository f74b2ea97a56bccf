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
    // The context that `tgt` belongs to. It is const so that it can't be replaced while `tgt`
    // lives.
    const std::unique_ptr<KerberosContext> context;
    KerberosCreds tgt;
    ADObject user;
};

// Checks that somebody is the user, not whether the user may log in to this host; docs/agent.md has
// the whole decision. The user's KDC checks `password`, `verifyCredentials` checks that KDC, and
// then the user's PAC is applied and the user's key is kept. `user` is the object that the caller
// has found for `name`; when the account is revoked or its password has expired, `user` is replaced
// by a fresh copy.
//
// Throws BaseException with the reason as its code:
//
//   INVALID_USER, INVALID_PASSWORD, PASSWORD_EXPIRED
//   ACCOUNT_DISABLED, ACCOUNT_LOCKED and the other answers of `mapKrbRevokedError`
//   NETWORK_ERROR      no KDC answered or proved itself; the caller may turn to offline data
//   PAC_NOT_VALIDATED  see `parsePACInfo`
//
// Throws KerberosException for any other refusal, and when the KDC fails the verification.
LoggedOnUser getPlainTextUser(const std::string& name, std::string_view password, ADObject& user);

}  // namespace zorv
