// The keys of a new machine password go to the disk before a controller hears that password. They
// stay there until the host's keytab has them or the controller is known not to have them, so that
// neither a lost answer, nor a crash, nor a full disk costs the host its account.
#pragma once

#include <string>
#include <string_view>

#include "base/kerberos/keytab_writer.h"
#include "base/locate/thread_context.h"

namespace zorv {

// The best controller of the joined domain that changes passwords; empty when none is found.
std::string choosePasswordServer();

// Sends all of the calling thread's Kerberos requests for the joined domain to one controller, even
// when that is down: the others don't know a new password until it has been replicated. An empty
// name chooses nothing.
class ControllerPin final {
public:
    explicit ControllerPin(const std::string& controller);

private:
    const ScopedForcedKdc m_controller;
    const ScopedThreadFlag m_only{&NetThreadContext::forcedKdcOnly};
};

// The version of the key in which the ticket is encrypted. Throws KerberosException.
krb5_kvno kvnoFromCreds(krb5_context context, const krb5_creds& creds);

// Writes the keys that `password` gives `account`, in place of earlier ones for that controller.
// Throws what `writeKrb5Keytab` throws.
void savePendingKeys(krb5_context context, const std::string& controller, std::string_view password,
                     KeytabAccount account);
// Removes the pending keys of all controllers, once a password has been proven and installed.
void removePendingKeys();

// Tries pending keys at their controller, or at another one when that can't be asked. Keys that are
// accepted go into the host's keytab, and the machine gets a ticket with them; the result is then
// true. Keys are removed when it is certain that they never took effect. Failures are logged.
bool installAcceptedKeys();

}  // namespace zorv
