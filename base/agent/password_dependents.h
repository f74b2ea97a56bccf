// Updates the things on this host that depend on the machine's password: Samba, the administrator's
// hook and the HTTP proxy's credential. Nothing here throws; a failure is logged, and the password
// stays changed.
#pragma once

#include <optional>
#include <string_view>

#include "base/host/protected_credential.h"

namespace zorv {

// Whether a Samba on this host uses the machine's account and needs each new password.
bool sambaSharesAccount();
// Passes the new password to Samba, if it shares the account.
void sambaSync(std::string_view password);

// Runs `quorad.krb5.password.change.hook` and waits five seconds at most. The hook is skipped when
// a user other than root could have changed its file.
void runPasswordChangeHook();

// Encrypts the HTTP proxy's stored password again with the machine's new keys. The constructor
// decrypts it with the old keys, so it must run before the keytab changes; `reseal` runs
// afterwards.
class ProxyCredentialKeeper final {
public:
    ProxyCredentialKeeper();
    void reseal();

private:
    ProtectedCredential m_credential{"httpproxy"};
    std::optional<Shredder> m_secret;
};

}  // namespace zorv
