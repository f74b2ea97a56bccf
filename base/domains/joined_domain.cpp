/*
 * Publishes what the process knows about its joined domain as one snapshot, next to two flags for
 * the agent's start and end. Readers hold an unchanging copy of the facts while setJoinedDomain or
 * updateJoinedDomain puts a new one in place. The flags are separate atomics, so they are not in
 * step with a snapshot taken earlier.
 */
#include "base/domains/joined_domain.h"

#include <atomic>

#include "base/foundation/exception.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/snapshot.h"

namespace zorv {

namespace {

std::atomic<bool> agentStarted{false};
std::atomic<bool> agentShuttingDown{false};

Snapshot<JoinedDomain>& current() {
    static auto& facts = *new Snapshot<JoinedDomain>;
    return facts;
}

}  // namespace

JoinedDomainPtr joinedDomain() { return current().get(); }

JoinedDomainPtr requireJoinedDomain() {
    // Testing and returning the same pointer keeps the result non-null even if the agent's facts
    // are reset meanwhile.
    JoinedDomainPtr facts = joinedDomain();
    if (!facts) throw BaseException("not joined", result::NOT_JOINED);
    return facts;
}

std::string joinedDomainName() {
    const JoinedDomainPtr facts = joinedDomain();
    return facts ? facts->domain : std::string();
}

void setJoinedDomain(std::optional<JoinedDomain> facts) {
    if (facts)
        current().set(std::move(*facts));
    else
        current().reset();
}

void updateJoinedDomain(const std::function<void(JoinedDomain&)>& change) {
    current().update(change);
}

bool isStarted() { return agentStarted; }
void setStarted(bool started) { agentStarted = started; }

bool isShuttingDown() { return agentShuttingDown; }
void setShuttingDown(bool shuttingDown) { agentShuttingDown = shuttingDown; }

}  // namespace zorv
