// Getting tickets from a KDC: initial tickets for a password or a key, and service tickets.
#pragma once

#include <krb5.h>

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/foundation/shredder.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/context.h"
#include "base/kerberos/handles.h"

namespace zorv {

struct LogonRequest {
    // The service to get the ticket for; empty asks for a ticket-granting ticket (TGT).
    std::string service{};
    // The lifetime and the renewable lifetime to ask for. The KDC may grant less.
    std::chrono::seconds lifetime = std::chrono::days(365);
    // The user's key, in place of the password.
    const krb5_keyblock* key = nullptr;
};

struct Logon {
    // 0, or the Kerberos library's code: KRB5KDC_ERR_PREAUTH_FAILED for a wrong password,
    // KRB5KDC_ERR_KEY_EXP for an expired one, KRB5_KDC_UNREACH or KRB5_REALM_CANT_RESOLVE when
    // there was no controller to ask.
    krb5_error_code code = 0;
    // The NTSTATUS that the KDC sent with its refusal, or 0. It tells a locked account from a
    // disabled account; `winErrorToString` gives its text.
    int32_t status = 0;
    KerberosCreds creds;
    // The salt of the user's keys; empty when the KDC hasn't named one. Each logon asks for it: a
    // key with an outdated salt would count as a wrong password.
    std::string salt{};
    // The time until the password expires: negative when it never expires, and nothing when the KDC
    // didn't say.
    std::optional<std::chrono::seconds> passwordExpiresIn{};
};

// Gets an initial ticket for `client` with the password, or with `request.key`. A refusal or an
// unreachable KDC is reported in `Logon::code`; the function throws only when the request can't be
// built.
[[nodiscard]] Logon getCredentials(KerberosContext& context, krb5_principal client,
                                   std::string_view password, const LogonRequest& request = {});
// Like `getCredentials`, for a principal given as text. A name without a realm gets `defaultRealm`,
// or else the context's default realm. Throws BadDataException when the name is malformed.
[[nodiscard]] Logon getCredentialsForPrincipal(KerberosContext& context, const std::string& name,
                                               std::string_view password,
                                               const LogonRequest& request = {},
                                               std::string_view defaultRealm = {});

// Gets a TGT for one day with a key from a keytab, using the named enctypes. Throws IOException
// when the keytab's name is invalid, and KerberosException for other failures.
KerberosCreds getCredentialWithKeytab(krb5_context context, krb5_principal client,
                                      const std::string& keytabPath,
                                      const std::vector<std::string>& enctypes);

// Returns a callback for `KerberosContext::setGicCallback` that logs on with `password`.
GicCallbackFn gic_with_password_callback(Shredder password);

// Returns the ticket for `service`, from the cache or else from a KDC, and leaves it in the cache.
// Call this before GSS-API, whose own Kerberos contexts can't find our KDCs. When the cache's TGT
// has expired or is missing, the context's callback gets a new TGT, which replaces the cache's
// whole content. A cache that has vanished is recreated for this computer's principal. Throws
// KerberosException, the callback's exceptions, and BaseException PERMISSION_ERROR when the new TGT
// would go into another user's file.
KerberosCreds getServiceTicket(KerberosContext& context, krb5_ccache cache, krb5_principal service);

// Like `getServiceTicket`, for a cache whose path a user may control; see `openCCache`. Returns the
// cache to pass to GSS-API. A cache that has vanished is recreated for the principal `lastOwner`,
// unless that is empty.
OpenCCache openWithServiceTicket(KerberosContext& context, const std::string& cacheName,
                                 krb5_principal service, const std::string& lastOwner = {});

}  // namespace zorv
