/*
 * Compares the digest of the closed domains with the saved one and, when they differ, drops
 * bindings and flushes the objects of closed domains from both caches. The new digest is saved
 * last, so a failure on the way leaves the old one and the next call does the work again. The time
 * saved with it is what closedDomainsChanged returns.
 */
#include "base/directory/forget_domains.h"

#include <map>

#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/directory/foreign_objects.h"
#include "base/domains/closed_domains.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "safe/clock.h"

namespace zorv {

static LogCategory logger("base.adagent.domaininfo");

// The digest of the closed domains whose objects the caches no longer have, a blank, and the time
// at which it changed.
static constexpr char FORGOTTEN_SETTING[] = "cache.closed";

void forgetClosedDomains() {
    try {
        const std::string digest = closedDomainsDigest();
        if (substringBefore(loadSettingWithDefault(FORGOTTEN_SETTING, ""), " ") == digest) return;
        dropClosedBindings();
        std::map<std::string, bool> known;
        // Remembers the answer for each domain name, so that isClosedDomain runs once per domain
        // and not once per object. An object without a domain is kept.
        const auto isOfClosedDomain = [&](const ADObject& object) {
            const auto [domain, isNew] = known.try_emplace(homeDomain(object));
            if (isNew) domain->second = !domain->first.empty() && isClosedDomain(domain->first);
            return domain->second;
        };
        for (ZorvCache* cache : {&dcCache(), &gcCache()})
            if (const int count = cache->flushMatching(isOfClosedDomain))
                LOG(logger, INFO, "Removed %d cached objects of domains that are no longer asked",
                    count);
        saveSetting(FORGOTTEN_SETTING, digest + " " + std::to_string(wallSeconds()),
                    SettingAccess::open, /*retryOnFailure=*/true);
    } catch (const ZORVException& error) {
        LOG(logger, WARN, "Accounts of excluded domains may still be served: %s", error.what());
    }
}

time_t closedDomainsChanged() {
    const std::string saved = loadSettingWithDefault(FORGOTTEN_SETTING, "");
    // "abc 1700" gives 1700; a setting without a blank, such as an empty one, gives 0.
    const size_t blank = saved.find(' ');
    return blank == saved.npos ? 0 : stringToInt64(saved.substr(blank + 1));
}

}  // namespace zorv
