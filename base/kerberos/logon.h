// Tickets from a controller: the first one for a password or a key, and those for services.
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
    // The salt of the user's keys, when the caller has kept it; it is looked up otherwise.
    std::string salt{};
    // The service to get the ticket for; empty is the ticket-granting service.
    std::string service{};
    // Of the ticket, and for how long it can be renewed. The controller may give less.
    std::chrono::seconds lifetime = std::chrono::days(365);
    // The user's key, in place of the password.
    const krb5_keyblock* key = nullptr;
};

struct Logon {
    // 0, or the Kerberos library's code: KRB5KDC_ERR_PREAUTH_FAILED for a wrong password,
    // KRB5KDC_ERR_KEY_EXP for an expired one, KRB5_KDC_UNREACH or KRB5_REALM_CANT_RESOLVE when
    // there was no controller to ask.
    krb5_error_code code = 0;
    // The Windows status that the controller sent with its refusal, 0 when there was none. It tells
    // a locked account from a disabled one; `winErrorToString` has the text.
    int32_t status = 0;
    KerberosCreds creds;
    // The salt of the user's keys, as far as it is known now.
    std::string salt{};
    // Negative when the password doesn't expire; nothing when the controller didn't say.
    std::optional<std::chrono::seconds> passwordExpiresIn{};
};

// Throws only when the request could not be made.
[[nodiscard]] Logon getCredentials(KerberosContext& context, krb5_principal client,
                                   std::string_view password, const LogonRequest& request = {});
// The same for a name; without a realm it is one of `defaultRealm`, or else of the context's.
// Throws BadDataException when it is no principal.
[[nodiscard]] Logon getCredentialsForPrincipal(KerberosContext& context, const std::string& name,
                                               std::string_view password,
                                               const LogonRequest& request = {},
                                               std::string_view defaultRealm = {});

// Credentials for a day with a key from a keytab file, of one of the named enctypes. Throws
// IOException when there can't be such a keytab, else KerberosException.
KerberosCreds getCredentialWithKeytab(krb5_context context, krb5_principal client,
                                      const std::string& keytabPath,
                                      const std::vector<std::string>& enctypes);

// For `KerberosContext::setGicCallback`: logs on with the password.
GicCallbackFn gic_with_password_callback(Shredder password);

// The ticket for a service, from the cache or from a controller; it is in the cache afterwards.
// GSS-API then finds it there, which has to be so: its own contexts don't know our controllers.
// When the cache's ticket-granting ticket has expired or is gone, the context's callback gets a new
// one, which replaces all that the cache held. A cache that has vanished is taken for this
// computer's. Throws KerberosException, what the callback throws, and BaseException
// PERMISSION_ERROR in place of putting a new ticket-granting ticket into another user's file.
KerberosCreds getServiceTicket(KerberosContext& context, krb5_ccache cache, krb5_principal service);

// The same for a cache whose path a user may control; see `openCCache`. Returns the cache to give
// to GSS-API. If the cache has vanished, it is made anew for `lastOwner` unless that is empty.
OpenCCache openWithServiceTicket(KerberosContext& context, const std::string& cacheName,
                                 krb5_principal service, const std::string& lastOwner = {});

}  // namespace zorv
