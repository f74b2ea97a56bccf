// What the agent of this process knows about the domain that the host has joined.
#pragma once

#include <ctime>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/foundation/guid.h"
#include "base/foundation/sid.h"

namespace zorv {

struct JoinedDomain {
    // The DNS name in upper case, which is also the Kerberos realm. Empty before `ADAgent::start`.
    std::string domain{};
    // The domain's SID. Empty until the computer's object was found.
    SID domainSid{};
    // The DNS name of the forest's root domain, in upper case.
    std::string forest{};
    // The DN of the forest's configuration partition. Empty until the root DSE was read.
    std::string configNC{};
    std::string site{};
    // The setting "zone": the zone's GUID as 32 digits. Empty when the host is in no zone.
    std::string zone{};
    // The GUID of this host's computer object. Null until the object was found.
    Guid computerGuid{};
    // The principal that the agent acts as, and the credential cache that holds its TGT.
    std::string principal{};
    std::string ccacheName{};
    // False in the agent of a command-line program.
    bool isDaemon = false;
    // The wall time at which the agent was created.
    time_t startTime = 0;
};
using JoinedDomainPtr = std::shared_ptr<const JoinedDomain>;

// Returns a snapshot of the current facts, or null when this process has no agent. An operation
// should take one snapshot and keep it.
JoinedDomainPtr joinedDomain();
// Like `joinedDomain`, but throws BaseException NOT_JOINED when this process has no agent.
JoinedDomainPtr requireJoinedDomain();
// `joinedDomain()->domain`, or empty when this process has no agent.
std::string joinedDomainName();

// Publishes the facts of a new agent. `std::nullopt` means that the process no longer has an agent.
void setJoinedDomain(std::optional<JoinedDomain> facts);
// Changes some of the facts; does nothing when there is no agent. `change` runs under a lock, so it
// must only assign values.
void updateJoinedDomain(const std::function<void(JoinedDomain&)>& change);

// Whether the agent's second start-up stage has reached a controller and found the forest.
bool isStarted();
void setStarted(bool started);

// Whether the agent was told to end. Long loops test this before each step.
bool isShuttingDown();
void setShuttingDown(bool shuttingDown);

}  // namespace zorv
