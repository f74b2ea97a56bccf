#include "base/locate/sweep.h"

#include <algorithm>
#include <exception>
#include <span>

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/locate/network_state.h"
#include "base/locate/probes.h"
#include "base/locate/side_by_side.h"
#include "base/locate/sites.h"
#include "base/locate/slots.h"
#include "base/locate/sniffing.h"
#include "base/locate/sweep_pattern.h"

namespace zorv {

namespace {

LogCategory logger("network.state");

using std::chrono::nanoseconds;
using std::chrono::seconds;

struct Candidate {
    ServerEntry server;
    // When the server failed last, if that was within `dc.penalty.time`.
    Clock::Monotonic lastFailure{};
    bool isKnownDead = false;
    // The result of the last ping, or the failure of looking up the server's name.
    DCInfo ping{};
    std::exception_ptr failure{};
    // The complete record, once the server has answered and its services are probed.
    DCInfoPtr dc{};
    bool isGood = false;

    bool wasSilent() const { return !ping.name.empty() && !ping.up && !failure; }
};
using Candidates = std::vector<Candidate>;

bool isGood(const Candidate& candidate) { return candidate.isGood; }
bool anyGood(std::span<const Candidate> candidates) {
    return std::ranges::any_of(candidates, isGood);
}

bool sortsBySpeed(GetDCFlags flags) {
    return flags & GETDC_FLAGS_SPEED_SORT && Props().getBool(PN::DC_SPEED_SORT, false);
}

class Sweep final {
public:
    Sweep(std::string_view domain, ServiceType service, GetDCFlags flags, Deadline deadline)
        : m_domain(domain),
          m_service(service),
          m_writable(flags & GETDC_FLAGS_WRITABLE),
          m_readsCache(!(flags & GETDC_FLAGS_DONT_READ_CACHE)),
          m_wantsAll(flags & (GETDC_FLAGS_GET_ALL | GETDC_FLAGS_DEEP_SWEEP) || sortsBySpeed(flags)),
          m_deadline(deadline) {}

    // Runs one round for each time-out, and stops after the first round that finds a usable server.
    void run(Candidates& candidates, const std::vector<nanoseconds>& timeouts) const;
    // Marks the silent candidates as dead. Those after the chosen server are spared: they were
    // pinged only because that cost no extra time.
    void rememberDead(const Candidates& candidates) const;

private:
    void ask(std::span<Candidate> group, nanoseconds timeout) const;
    void readCache(Candidate& candidate) const;
    void ping(Candidate& candidate, nanoseconds timeout) const;
    void tryServices(std::span<Candidate* const> candidates) const;
    void settle(Candidate& candidate, DCInfoPtr dc) const;
    bool servesDomain(const DCInfo& dc) const;

    const std::string m_domain;
    const ServiceType m_service;
    const bool m_writable;
    const bool m_readsCache;
    const bool m_wantsAll;
    const Deadline m_deadline;
};

void Sweep::run(Candidates& candidates, const std::vector<nanoseconds>& timeouts) const {
    for (const nanoseconds timeout : timeouts) {
        for (std::span<Candidate> rest(candidates); !rest.empty();) {
            if (isShuttingDownSlot()() || (!m_wantsAll && anyGood(candidates))) break;
            const auto group = rest.first(std::min(rest.size(), SIDE_BY_SIDE));
            ask(group, timeout);
            rest = rest.subspan(group.size());
        }
        if (anyGood(candidates)) break;
    }
}

void Sweep::ask(std::span<Candidate> group, nanoseconds timeout) const {
    std::vector<Candidate*> unknown;
    for (Candidate& candidate : group) {
        if (candidate.dc || candidate.isKnownDead) continue;
        if (m_readsCache) readCache(candidate);
        // The candidates after this one are not needed.
        if (candidate.isGood && !m_wantsAll) break;
        if (!candidate.dc && !candidate.isKnownDead) unknown.push_back(&candidate);
    }
    // A candidate that is known to be up needs no ping, only the probes for this service.
    sideBySide(unknown, [&](Candidate* candidate) {
        if (!candidate->ping.up) ping(*candidate, timeout);
    });
    std::erase_if(unknown, [](const Candidate* candidate) { return !candidate->ping.up; });

    // The first that answered is nearly always usable, so the others are probed only if it is not.
    const std::span<Candidate* const> answered(unknown);
    const size_t first = m_wantsAll ? answered.size() : std::min<size_t>(1, answered.size());
    tryServices(answered.first(first));
    if (!anyGood(group)) tryServices(answered.subspan(first));
}

void Sweep::readCache(Candidate& candidate) const {
    const DCInfoPtr known = internalGetDCInfo(candidate.server.name);
    if (!known) return;
    // The KDC of an outbound-only trust may work even though it doesn't answer the LDAP ping.
    const bool isUp =
        known->up || (m_service == ServiceType::kdc && isOutBoundTrustSlot()(known->domain));
    if (known->up && !isProbedFor(m_service, *known)) {
        candidate.ping = *known;
        return;
    }
    if (isUp) return settle(candidate, known);
    LOG(logger, DEBUG, "DC %s is known to be dead", known->name.c_str());
    candidate.isKnownDead = true;
}

void Sweep::ping(Candidate& candidate, nanoseconds timeout) const {
    candidate.failure = nullptr;
    try {
        candidate.ping = pingDC(candidate.server.name, m_domain, timeout, m_deadline);
    } catch (...) {
        candidate.failure = std::current_exception();
    }
}

void Sweep::tryServices(std::span<Candidate* const> candidates) const {
    sideBySide(candidates, [this](Candidate* candidate) {
        settle(*candidate, completeDCInfo(candidate->ping, m_service, m_deadline));
    });
    for (const Candidate* candidate : candidates) updateSites(*candidate->dc);
}

void Sweep::settle(Candidate& candidate, DCInfoPtr dc) const {
    candidate.isGood = servesDomain(*dc) && CheckGoodService(m_service, *dc, m_writable);
    candidate.dc = std::move(dc);
}

// An address may have gone to a controller of another domain, while DNS still has the old name.
bool Sweep::servesDomain(const DCInfo& dc) const {
    if (dc.domain == m_domain) return true;
    if (m_service == ServiceType::gc) {
        // It may be of any domain of the forest. Which domains that has is only known of ours.
        const std::string forest = lower(loadSettingWithDefault("forest", ""));
        return m_domain != forest || dc.forest == forest;
    }
    // One KDC may serve several realms. And the controllers behind a UPN suffix never name it, so
    // each search would wait for the silent ones.
    return isMitRealmSlot()(m_domain) || isUnknownDomainSlot()(m_domain);
}

void Sweep::rememberDead(const Candidates& candidates) const {
    for (const Candidate& candidate : candidates) {
        if (candidate.isGood && !m_wantsAll) return;
        if (candidate.wasSilent()) completeDCInfo(candidate.ping, m_service, m_deadline);
    }
}

// At most `quorad.server.try.max` candidates. Those that failed within `dc.penalty.time` come last.
Candidates chooseCandidates(const ServerList& servers) {
    size_t count = servers.size();
    const int limit = Props().getInt(PN::QUORAD_SERVER_TRY_MAX, 0);
    if (limit > 0 && static_cast<size_t>(limit) < count) {
        LOG(logger, DEBUG, "NST: SniffList: max server limit exceeded. %s = %d, real = %zu",
            PN::QUORAD_SERVER_TRY_MAX, limit, count);
        count = static_cast<size_t>(limit);
    }
    const seconds penalty(Props().getTime(PN::DC_PENALTY_TIME, 's', 3600));
    const auto now = monotonicNow();
    Candidates candidates;
    for (const ServerEntry& server : std::span(servers).first(count)) {
        const auto failure = networkState().getDCStat(server.name).lastFailure;
        const bool counts = failure && now - *failure <= penalty;
        candidates.push_back({server, counts ? *failure : Clock::Monotonic::min()});
    }
    std::ranges::stable_sort(candidates, {}, &Candidate::lastFailure);
    return candidates;
}

LiveServers takeGood(Candidates& candidates) {
    LiveServers found;
    std::exception_ptr failure;
    for (Candidate& candidate : candidates) {
        if (candidate.isGood)
            found.push_back({std::move(candidate.server), std::move(candidate.dc)});
        else if (candidate.failure)
            failure = candidate.failure;
    }
    // A server whose name could not be looked up may be usable, so "none" would be a guess.
    if (found.empty() && failure) std::rethrow_exception(failure);
    return found;
}

}  // namespace

LiveServers SniffList(const ServerList& servers, std::string_view domain, ServiceType service,
                      GetDCFlags flags, Deadline deadline, Rounds rounds) {
    LOG(logger, DEBUG, "NST: SniffList: domain=%s: %s", std::string(domain).c_str(),
        serverListToString(servers).c_str());
    std::vector<nanoseconds> timeouts =
        readSweepPattern(flags & GETDC_FLAGS_DEEP_SWEEP ? SweepPattern::deep : SweepPattern::fast);
    if (rounds == Rounds::first && !timeouts.empty()) timeouts.resize(1);

    Candidates candidates = chooseCandidates(servers);
    const Sweep sweep(domain, service, flags, deadline);
    sweep.run(candidates, timeouts);
    if (rounds == Rounds::all) sweep.rememberDead(candidates);
    LiveServers found = takeGood(candidates);
    if (sortsBySpeed(flags))
        std::ranges::stable_sort(found, {},
                                 [](const LiveServer& server) { return server.dc->ping; });
    return found;
}

}  // namespace zorv
