// Pending keys are the keys of a new machine password, which are written to a keytab of their own
// before the password is sent to a controller. They stay there until the host's keytab has them or
// the controller is known not to have them. So a lost answer, a crash or a full disk can't lock the
// host out of its account.
#pragma once

#include <string>
#include <string_view>

#include "base/kerberos/keytab_writer.h"
#include "base/locate/thread_context.h"

namespace zorv {

// Returns the joined domain's best controller that offers the password-change service; empty when
// none is found.
std::string choosePasswordServer();

// While it lives, sends all of the calling thread's Kerberos requests for the joined domain to
// `controller`, even when that is down: other controllers don't know a new password until it has
// been replicated. An empty name pins nothing.
class ControllerPin final {
public:
    explicit ControllerPin(const std::string& controller);

private:
    const ScopedForcedKdc m_controller;
    const ScopedThreadFlag m_only{getCacheAccess().forcedKdcOnly};
};

// Returns the version (kvno) of the key in which the ticket is encrypted. Throws KerberosException.
krb5_kvno kvnoFromCreds(krb5_context context, const krb5_creds& creds);

// Derives the keys of `account` from `password` and saves them as the pending keys for
// `controller`, replacing earlier ones. Throws as `writeKrb5Keytab` does.
void savePendingKeys(krb5_context context, const std::string& controller, std::string_view password,
                     KeytabAccount account);
// Removes the pending keys of all controllers. Call it once a password has been verified and its
// keys are in the host's keytab.
void removePendingKeys();

// Tries to log on with each set of pending keys at its controller, or at another controller when
// that one doesn't answer. If the keys are accepted, copies them into the host's keytab, gets a new
// TGT and returns true. Keys that certainly never took effect are removed. Failures are logged.
bool installAcceptedKeys();

}  // namespace zorv
