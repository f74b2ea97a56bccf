#include "base/logon/renewal_pass.h"

#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/kerberos/ccache.h"
#include "base/kerberos/kdc_servers.h"
#include "base/kerberos/user_ccache.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger(RENEWAL_LOG);

// A TGT is due this many intervals before it ends, so that two more passes can retry a failure.
constexpr int INTERVALS_AHEAD = 3;

}  // namespace

bool tgtWillExpireBefore(krb5_context context, time_t threshold, krb5_ccache cache,
                         const std::string& cacheName) {
    KerberosCCacheCursor cursor(context, cache);
    while (const krb5_creds* creds = cursor.next()) {
        if (!isTGT(*creds)) continue;
        const time_t end = toUnixTime(creds->times.endtime);
        LOG(logger, TRACE, "ccache %s tgtWillExpireBefore: %s, exp %s, next %s", cacheName.c_str(),
            unparsePrincipal(context, creds->server).c_str(), timeToString(end).c_str(),
            timeToString(threshold).c_str());
        if (end < threshold) return true;
    }
    return false;
}

krb5_error_code renewTgt(krb5_context context, krb5_ccache cache, krb5_principal client,
                         KerberosCreds& renewed) {
    return withKdcFailover(
        [&] { return krb5_get_renewed_creds(context, renewed.out(), client, cache, nullptr); });
}

RenewalPass::RenewalPass(KerberosContext& context)
    : m_context(context),
      m_threshold(wallSeconds() +
                  INTERVALS_AHEAD * Props().getTime(PN::KRB5_CACHE_RENEW_INTERVAL, 'h', 4)) {
    for (const CCacheType type : {CCacheType::file, CCacheType::kcm}) {
        try {
            for (const UserCCache& cache : getOps(type).list(context))
                m_caches.emplace(cache.owner, cache);
        } catch (const ZORVException& e) {
            LOG(logger, DEBUG, "Next Kerberos ccache for type:%d is not available: %s",
                static_cast<int>(type), e.what());
            if (type == configuredCCacheType()) m_listIsComplete = false;
        }
    }
}

RenewalPass::Outcome RenewalPass::refresh(const TgtHolder& holder, Due due) {
    Outcome outcome;
    const auto [first, end] = m_caches.equal_range(holder.owner.uid);
    for (auto entry = first; entry != end; ++entry) {
        try {
            refresh(holder, due, entry->second, outcome);
        } catch (const ZORVException& e) {
            LOG(logger, INFO,
                "Unable to update credentials in '%s' for %s: %s, try to get next credential.",
                entry->second.name.c_str(), holder.owner.name.c_str(), e.what());
        }
    }
    return outcome;
}

bool RenewalPass::needsCache(const Outcome& outcome) const {
    return m_listIsComplete && !outcome.found &&
           (!outcome.fixedCacheIsTaken ||
            Props().getBool(PN::KRB5_UNIQUE_CACHE_FILES, defaults::KRB5_UNIQUE_CACHE_FILES));
}

void RenewalPass::refresh(const TgtHolder& holder, Due due, const UserCCache& cache,
                          Outcome& outcome) {
    const OpenCCache open = getOps(cache.name).open(m_context, cache);
    KerberosPrincipal client(m_context);
    checkKerberos(krb5_cc_get_principal(m_context, open, client.out()), "krb5_cc_get_principal");
    const std::string principal = unparsePrincipal(m_context, client);
    if (!holder.isOwnPrincipal(principal)) {
        LOG(logger, DEBUG, "Leaving %s alone: it is for %s", cache.name.c_str(), principal.c_str());
        outcome.fixedCacheIsTaken |= cache.name == getCCacheNameForUid(cache.owner);
        return;
    }
    ++outcome.found;
    if (due == Due::soonEnding && !tgtWillExpireBefore(m_context, m_threshold, open, cache.name))
        return;
    outcome.updated += holder.unattendedName.empty()
                           ? refreshLoggedOn(holder, cache, open, client)
                           : refreshUnattended(holder, cache, open, client);
}

bool RenewalPass::refreshLoggedOn(const TgtHolder& holder, const UserCCache& cache,
                                  krb5_ccache open, krb5_principal client) {
    const std::string principal = unparsePrincipal(m_context, client);
    const char *const name = cache.name.c_str(), *const who = principal.c_str();
    LOG(logger, DEBUG, "processing credential cache %s for user %s.", name, who);
    std::optional<KerberosCreds> tgt;
    try {
        tgt = holder.reissue(open, client);
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Failed to reissue credentials in '%s' for %s: %s, try to renew it.",
            name, who, e.what());
    }
    if (tgt) {
        LOG(logger, DEBUG, "Reissued credentials in %s: %s.", name, who);
    } else if (const auto code = renewTgt(m_context, open, client, tgt.emplace(m_context))) {
        LOG(logger, INFO, "renew creds failed for %s (%s),", who,
            KerbMessage(code, "renewKrb5Credentials").c_str());
        if (code == KRB5KRB_AP_ERR_TKT_EXPIRED || code == KRB5_CC_NOTFOUND) {
            LOG(logger, DEBUG, "Destroy credentail cache '%s' for user %s.", name, who);
            getOps(cache.name).cleanup(m_context, cache, principal);
        }
        return false;
    }
    storeUserCredentials(m_context, cache.name, holder.owner, **tgt);
    LOG(logger, DEBUG, "Kerberos credentials in '%s' successfully updated for %s ", name,
        holder.owner.name.c_str());
    return true;
}

bool RenewalPass::refreshUnattended(const TgtHolder& holder, const UserCCache& cache,
                                    krb5_ccache open, krb5_principal client) {
    const char *const name = cache.name.c_str(), *const who = holder.unattendedName.c_str();
    std::optional<KerberosCreds> tgt;
    try {
        tgt = holder.reissue(open, client);
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Failed to reissue credential in '%s' for %s: %s, try to renew it.", name,
            who, e.what());
    }
    if (!tgt) {
        if (const auto code = renewTgt(m_context, open, client, tgt.emplace(m_context))) {
            LOG(logger, ERROR, "Failed to renew credential in '%s' for %s: %s.", name, who,
                KerbMessage(code, "krb5_get_renewed_creds").c_str());
            return false;
        }
        LOG(logger, DEBUG, "Renew credential in '%s' for %s successfully.", name, who);
    }
    storeUserCredentials(m_context, cache.name, holder.owner, **tgt);
    LOG(logger, DEBUG, "Kerberos credential in '%s' successfully updated for %s.", name, who);
    return true;
}

}  // namespace zorv
