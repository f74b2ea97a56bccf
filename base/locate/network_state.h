// What this process knows about the controllers that it has met, and about their domains and sites.
//
// Searches keep their own references to the records, so the state can be flushed at any time.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/locate/dc_info.h"
#include "safe/clock.h"

namespace zorv {

// This host's sites in one forest.
struct SiteMapEntry {
    std::string PreferredSite{};
    std::string SubnetSite{};
    std::string NextClosestSite{};
};

// What the searches of one domain have found.
struct DomainState {
    // The KDC and the global catalog in use; each is null until one was found.
    DCInfoPtr dc{};
    DCInfoPtr gc{};
    std::string forest{};
    // Whether the last search of the domain found no controller.
    bool dead = false;
    Clock::Monotonic swept = monotonicNow();
};
using DomainMap = std::map<std::string, DomainState, std::less<>>;

// How the uses of one controller went, as `reportSuccess` and `reportFailure` were told.
struct DCStat {
    unsigned successes = 0;
    unsigned failures = 0;
    std::optional<Clock::Monotonic> lastSuccess{};
    std::optional<Clock::Monotonic> lastFailure{};
};

// Any thread may call. Names are compared without regard to case.
class NetworkState final {
public:
    // The controller's record, however old; null when there is none.
    DCInfoPtr findDC(std::string_view name) const;
    // Stores the record, replacing an older one of the same controller.
    void UpdateDCInfo(DCInfoPtr dc);

    void reportSuccess(std::string_view dc);
    // Counts a failure, and marks the controller as dead.
    void reportFailure(std::string_view dc);
    DCStat getDCStat(std::string_view dc) const;

    SiteMapEntry getSiteMapEntry(std::string_view domain) const;
    void setSiteMapEntry(std::string_view forest, SiteMapEntry sites);

    // Stores what a search of `domain` has found; an empty list marks the domain as dead. A `deep`
    // search also sets the time of the domain's last sweep.
    void saveDCs(std::string_view domain, const std::vector<DCInfoPtr>& dcs, bool deep);
    DomainMap copyDomainMap() const;

    // Forgets all controllers and domains, and empties the DNS cache. Sites and statistics stay.
    void flush();
    // Call this when the record of `dc` has turned out to be wrong. It flushes everything, since
    // other records may be wrong too.
    void flushDC(std::string_view dc);
    // Forgets the controllers that were last pinged more than `domain.live.cache.refresh` ago.
    void purge();

    // The whole state as text, for diagnostics.
    std::string dumpNetworkState() const;

private:
    // The forest of `domain`, or `domain` itself when that isn't known. The caller holds `m_mutex`.
    const std::string& forestOf(const std::string& domain) const;

    mutable std::mutex m_mutex;
    // The keys of these maps are in lower case.
    std::map<std::string, SiteMapEntry, std::less<>> m_siteMap;
    DomainMap m_domainMap;
    std::map<std::string, DCInfoPtr, std::less<>> m_dcMap;
    std::map<std::string, DCStat, std::less<>> m_dcStatMap;
};

NetworkState& networkState();

}  // namespace zorv
