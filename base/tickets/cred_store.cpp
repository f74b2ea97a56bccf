/*
 * Keeps one copy of each user's credentials and drops old ones whenever the store is used; no
 * timer runs. Both public methods hold the mutex throughout, and dropExpired relies on that.
 */
#include "base/tickets/cred_store.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/properties.h"

namespace zorv {

TransientCredStore::TransientCredStore()
    : m_expiration(Props().getTime(PN::QUORAD_TRANSIENT_CRED_EXPIRATION, 's', 60)) {}

void TransientCredStore::dropExpired() {
    const Clock::Monotonic now = monotonicNow();
    std::erase_if(m_entries, [&](const auto& entry) {
        // With a limit of 60 s, an age of 60.9 s is floored to 60 and stays; at 61 s the entry
        // goes.
        return std::chrono::floor<std::chrono::seconds>(now - entry.second.created) > m_expiration;
    });
}

void TransientCredStore::storeCreds(uid_t uid, const krb5_creds& creds) {
    const std::lock_guard hold(m_mutex);
    dropExpired();
    m_entries.insert_or_assign(uid,
                               CredStoreEntry{monotonicNow(), copyKrb5Creds(m_context, creds)});
}

std::optional<KerberosCreds> TransientCredStore::fetchCreds(krb5_context context, uid_t uid) {
    const std::lock_guard hold(m_mutex);
    dropExpired();
    const auto entry = m_entries.find(uid);
    if (entry == m_entries.end()) return std::nullopt;
    // Copied under the lock, since another thread may replace the entry.
    return copyKrb5Creds(context, *entry->second.creds);
}

TransientCredStore& transientCredStore() {
    // Never destroyed, so threads can still use it during exit.
    static auto& store = *new TransientCredStore;
    return store;
}

}  // namespace zorv
