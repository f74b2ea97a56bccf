// The ageing pass, which keeps the agent's bindings and the machine's TGT alive. The daemon decides
// how often it runs.
#pragma once

#include <chrono>

namespace zorv {

// Renews the machine's TGT when it is stale, closes idle connections, tries to reconnect the
// bindings that are in disconnected mode, and runs `postStart` if the agent is only partially
// started. A failure is logged, and the pass goes on with the next binding.
void ageBindings();

// Schedules `ageBindings` on the queue "bg-MAIN", to run every `interval`. With an interval of 0 it
// runs once, without delay. Returns false when the queue doesn't exist.
bool scheduleAgeBindings(std::chrono::seconds interval);

// Puts all bindings into disconnected mode. The daemon calls this when the host's network has
// changed.
void disconnectBindings();

}  // namespace zorv
