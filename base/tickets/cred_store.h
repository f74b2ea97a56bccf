// Credentials that the agent has just obtained for a user, kept in memory for whoever asks for them
// within `quorad.transient.cred.expiration`.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <map>
#include <mutex>
#include <optional>

#include "base/kerberos/context.h"
#include "safe/clock.h"

namespace zorv {

// Threads may share it. All members throw KerberosException when the library fails.
class TransientCredStore final {
public:
    TransientCredStore();

    // Keeps a copy of `creds` in place of the user's earlier ones.
    void storeCreds(uid_t uid, const krb5_creds& creds);
    // Returns a copy that belongs to `context`, or nothing when the user has none or they expired.
    std::optional<KerberosCreds> fetchCreds(krb5_context context, uid_t uid);

private:
    struct CredStoreEntry {
        Clock::Monotonic created;
        KerberosCreds creds;
    };

    void dropExpired();

    const std::chrono::seconds m_expiration;
    // Guards what follows.
    std::mutex m_mutex;
    KerberosContext m_context;
    std::map<uid_t, CredStoreEntry> m_entries;
};

// The agent's store.
TransientCredStore& transientCredStore();

}  // namespace zorv
