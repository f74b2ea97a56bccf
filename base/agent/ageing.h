// Keeping the agent's bindings and the machine's ticket alive. How often is the daemon's choice.
#pragma once

#include <chrono>

namespace zorv {

// Renews the machine's ticket when it is stale, closes idle connections, tries to bring the
// bindings that are in disconnected mode back, and finishes a start that got only half-way.
// Failures are logged, and the pass goes on with the next binding.
void ageBindings();

// Lets the queue "bg-MAIN" call `ageBindings` again and again at that interval, or once and at once
// when the interval is 0. False when there is no such queue.
bool scheduleAgeBindings(std::chrono::seconds interval);

// Puts all bindings into disconnected mode, because the host's network has changed.
void disconnectBindings();

}  // namespace zorv
