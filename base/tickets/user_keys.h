// Users' long-term Kerberos keys, with which the agent gets new TGTs without asking for a password.
// The log calls a key "auth info" or "skey".
//
// Keys are kept in this process's memory alone, sealed with a random key, by principal name (case
// counts) and enctype. All functions may be called by any thread.
#pragma once

#include <krb5.h>

#include <optional>
#include <string>
#include <string_view>

#include "base/kerberos/logon.h"
#include "base/object/object.h"

namespace zorv {

// Whether a feature that needs users' keys is on: infinite renewal, or time-limited memberships.
bool saveUserAuthInfoRequired();

enum class SaveKey { ifRequired, always };

// Derives the key of `enctype` from `password` and `salt`, and keeps it. An empty `salt` is looked
// up; when no salt is found, a warning is logged and nothing is kept. Throws KerberosException or
// KCryptException.
void saveUserAuthInfo(krb5_context context, const std::string& principal, krb5_enctype enctype,
                      std::string_view password, std::string_view salt,
                      SaveKey when = SaveKey::ifRequired);

// Keeps the user's keys after an offline logon: one key for each configured enctype for which no
// key is kept yet. Throws like `saveUserAuthInfo`.
void saveUserAuthInfoDisconnected(krb5_context context, ADObject user, std::string_view password);

// The key that is kept for the principal and the enctype, if there is one.
std::optional<KerberosKeyblock> getUserAuthInfo(krb5_context context, const std::string& principal,
                                                krb5_enctype enctype);

// Asks for a TGT with the principal's key of that enctype. The result's code is
// KRB5KRB_AP_ERR_NOKEY when no such key is kept. When the KDC refuses the key as wrong
// (KRB5KDC_ERR_PREAUTH_FAILED), all keys of the principal are forgotten: offering them again would
// lock the account.
[[nodiscard]] Logon logonWithUserAuthInfo(KerberosContext& context, const std::string& principal,
                                          krb5_enctype enctype);
// Calls `logonWithUserAuthInfo` for each configured enctype in turn, until a key gives a TGT or is
// refused as wrong. When neither happens, the result has the code of the first key that was tried.
[[nodiscard]] Logon getKrb5CredsWithUserAuthInfo(KerberosContext& context,
                                                 const std::string& principal);

void clearUserAuthInfo(const std::string& principal, krb5_enctype enctype);
// Forgets the principal's keys of every enctype.
void clearAllUserAuthInfo(const std::string& principal);

}  // namespace zorv
