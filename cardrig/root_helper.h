// The one process of cardrig that stays root. It is forked before the card vendor's code is loaded,
// and does only what needs root: it marks that a user has logged on with a card, then becomes that
// user and stores the ticket.
#pragma once

#include <krb5.h>
#include <sys/types.h>

#include <string>

#include "safe/descriptor.h"

namespace smartcard {

class RootHelper final {
public:
    // Forks the helper. The caller must have the effective user id 0 and only one thread. Throws
    // PkinitException.
    RootHelper();
    RootHelper(const RootHelper&) = delete;
    RootHelper& operator=(const RootHelper&) = delete;
    // Ends the helper if `storeCredentials` was never called.
    ~RootHelper();

    // Has the helper write the flag file of the user `name` and put `creds` into that user's cache:
    // `cacheName`, or the default one when that is empty. Only root and that user may name a
    // cache. The helper asks the agent for the user's names and ids itself, and ends afterwards.
    // Throws PkinitException.
    void storeCredentials(krb5_context context, const std::string& name,
                          const std::string& cacheName, const krb5_creds& creds);

private:
    Descriptor m_requests;
    pid_t m_process = -1;
};

}  // namespace smartcard
