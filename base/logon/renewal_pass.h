// The walk over credential caches that all holders of a TGT share.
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

// Somebody whose TGTs are kept fresh.
struct TgtHolder {
    // The Unix user whose caches hold them.
    CCacheOwner owner;
    // Whether a cache of that principal is the holder's.
    std::function<bool(const std::string& principal)> isOwnPrincipal;
    // Gets a new TGT in place of the one in `cache`. When it gives nothing or throws, that TGT is
    // renewed.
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
        // The user's cache with the fixed name holds somebody else's tickets.
        bool fixedCacheIsTaken = false;
    };

    // Lists the caches of all users once.
    explicit RenewalPass(KerberosContext& context);

    // Logs failures and goes on with the next cache.
    Outcome refresh(const TgtHolder& holder, Due due);

    // Whether the holder is known to have no cache, and has a place for one.
    bool needsCache(const Outcome& outcome) const;

private:
    void refresh(const TgtHolder& holder, Due due, const UserCCache& cache, Outcome& outcome);
    // These two store a new TGT in the cache, and return whether they got one.
    bool refreshLoggedOn(const TgtHolder& holder, const UserCCache& cache, krb5_ccache open,
                         krb5_principal client);
    bool refreshUnattended(const TgtHolder& holder, const UserCCache& cache, krb5_ccache open,
                           krb5_principal client);

    KerberosContext& m_context;
    // A TGT that ends before this time is due.
    const time_t m_threshold;
    std::multimap<uid_t, UserCCache> m_caches;
    // Whether the caches of the kind that users get here could be listed.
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
