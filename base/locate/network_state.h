// The process's memory of the controllers that it has met, of their domains and sites.
//
// Searches keep their own references to what they found, so it can be forgotten at any time.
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

struct DomainState {
    // The controllers in use; null until one was found.
    DCInfoPtr dc{};
    DCInfoPtr gc{};
    std::string forest{};
    // Nobody answered when the domain was searched last.
    bool dead = false;
    Clock::Monotonic swept = monotonicNow();
};
using DomainMap = std::map<std::string, DomainState, std::less<>>;

struct DCStat {
    unsigned successes = 0;
    unsigned failures = 0;
    std::optional<Clock::Monotonic> lastSuccess{};
    std::optional<Clock::Monotonic> lastFailure{};
};

// Names are taken in any case.
class NetworkState final {
public:
    // What is known, however old.
    DCInfoPtr findDC(std::string_view name) const;
    void UpdateDCInfo(DCInfoPtr dc);

    void reportSuccess(std::string_view dc);
    // Also takes the controller for dead.
    void reportFailure(std::string_view dc);
    DCStat getDCStat(std::string_view dc) const;

    SiteMapEntry getSiteMapEntry(std::string_view domain) const;
    void setSiteMapEntry(std::string_view forest, SiteMapEntry sites);

    // What a search for a domain's controllers has found: nobody when the list is empty. A deep one
    // counts as the domain's sweep.
    void saveDCs(std::string_view domain, const std::vector<DCInfoPtr>& dcs, bool deep);
    DomainMap copyDomainMap() const;

    // Forgets controllers and domains, and what DNS said. Sites and statistics stay.
    void flush();
    // For a controller whose record has turned out to be wrong. So may be those of others.
    void flushDC(std::string_view dc);
    // Forgets controllers that were met too long ago.
    void purge();

    // For diagnostics.
    std::string dumpNetworkState() const;

private:
    // With the lock held.
    const std::string& forestOf(const std::string& domain) const;

    mutable std::mutex m_mutex;
    // Their keys are in lower case.
    std::map<std::string, SiteMapEntry, std::less<>> m_siteMap;
    DomainMap m_domainMap;
    std::map<std::string, DCInfoPtr, std::less<>> m_dcMap;
    std::map<std::string, DCStat, std::less<>> m_dcStatMap;
};

NetworkState& networkState();

}  // namespace zorv
