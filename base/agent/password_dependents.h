// What else on this host depends on the machine's password. Nothing here throws: a failure is
// logged, and the password stays changed.
#pragma once

#include <optional>
#include <string_view>

#include "base/host/protected_credential.h"

namespace zorv {

// Whether a Samba on this host uses the machine's account and is to be told of new passwords.
bool sambaSharesAccount();
// Tells such a Samba the new password.
void sambaSync(std::string_view password);

// Runs `quorad.krb5.password.change.hook` for five seconds at most, unless somebody else than root
// could have changed its file.
void runPasswordChangeHook();

// Carries the password of the HTTP proxy over from the machine's old keys to its new ones. The
// keytab may keep no old keys, so this is created before the keytab changes.
class ProxyCredentialKeeper final {
public:
    ProxyCredentialKeeper();
    void reseal();

private:
    ProtectedCredential m_credential{"httpproxy"};
    std::optional<Shredder> m_secret;
};

}  // namespace zorv
