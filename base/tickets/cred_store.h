// An in-memory store of the credentials that the agent has just obtained for users. A user's entry
// can be fetched for `quorad.transient.cred.expiration` after it was stored.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <map>
#include <mutex>
#include <optional>

#include "base/kerberos/context.h"
#include "safe/clock.h"

namespace zorv {

// The store is thread-safe. All members throw KerberosException when the Kerberos library fails.
class TransientCredStore final {
public:
    TransientCredStore();

    // Stores a copy of `creds` for the user `uid`, and replaces that user's earlier credentials.
    void storeCreds(uid_t uid, const krb5_creds& creds);
    // Returns a copy of the user's credentials, allocated in `context`. Returns nothing when the
    // store has no entry for `uid` or the entry has expired.
    std::optional<KerberosCreds> fetchCreds(krb5_context context, uid_t uid);

private:
    struct CredStoreEntry {
        Clock::Monotonic created;
        KerberosCreds creds;
    };

    void dropExpired();

    const std::chrono::seconds m_expiration;
    // Guards the members below.
    std::mutex m_mutex;
    KerberosContext m_context;
    std::map<uid_t, CredStoreEntry> m_entries;
};

// Returns the store that the whole process shares.
TransientCredStore& transientCredStore();

}  // namespace zorv
