// One pass over the credential caches, which refreshes TGTs in the same way for logged-on users,
// service accounts and batch users.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/kerberos/ccache_ops.h"
#include "base/kerberos/context.h"

namespace zorv {

inline constexpr char RENEWAL_LOG[] = "base.kerberos.krb5renew";

// A user or service account whose TGTs are kept fresh.
struct TgtHolder {
    // The Unix user whose caches hold the TGTs.
    CCacheOwner owner;
    // Tells whether `principal` is the holder's own. Caches of other principals are left alone.
    std::function<bool(const std::string& principal)> isOwnPrincipal;
    // Gets a new TGT to replace the TGT in `cache`. When this returns nothing or throws, the pass
    // renews the old TGT instead.
    std::function<std::optional<KerberosCreds>(krb5_ccache cache, krb5_principal client)> reissue;
    // What the log calls a service account or a batch user: "service account web". Empty for a user
    // who is logged on, whose cache is removed once its TGT can't be renewed any more.
    std::string unattendedName{};
};

class RenewalPass final {
public:
    enum class Due { soonEnding, all };

    struct Outcome {
        // How many caches of the holder's principal there are, and how many got a new TGT.
        int found = 0;
        int updated = 0;
        // Whether the user's cache with the fixed name holds the tickets of another principal.
        bool fixedCacheIsTaken = false;
    };

    // Lists the caches of all users once.
    explicit RenewalPass(KerberosContext& context);

    // Refreshes the TGTs that are due in the holder's caches. A failure is logged, and the pass
    // goes on with the next cache.
    Outcome refresh(const TgtHolder& holder, Due due);

    // Whether a cache should be created for the holder: the caches could be listed, the holder has
    // no cache, and either the fixed name is free or `krb5.unique.cache.files` allows another name.
    bool needsCache(const Outcome& outcome) const;

private:
    void refresh(const TgtHolder& holder, Due due, const UserCCache& cache, Outcome& outcome);
    // Both functions store a new TGT in the cache, and return whether they got a TGT.
    bool refreshLoggedOn(const TgtHolder& holder, const UserCCache& cache, krb5_ccache open,
                         krb5_principal client);
    bool refreshUnattended(const TgtHolder& holder, const UserCCache& cache, krb5_ccache open,
                           krb5_principal client);

    KerberosContext& m_context;
    // A TGT that ends before this time is due.
    const time_t m_threshold;
    std::multimap<uid_t, UserCCache> m_caches;
    // Whether the caches of the type that is configured for users (FILE or KCM) could be listed.
    bool m_listIsComplete = true;
};

// Whether the cache has a TGT of its own realm that ends before `threshold`. Throws
// KerberosException.
bool tgtWillExpireBefore(krb5_context context, time_t threshold, krb5_ccache cache,
                         const std::string& cacheName);

// Has the KDC renew the TGT of `client` in the cache. Returns the library's code.
krb5_error_code renewTgt(krb5_context context, krb5_ccache cache, krb5_principal client,
                         KerberosCreds& renewed);

}  // namespace zorv
