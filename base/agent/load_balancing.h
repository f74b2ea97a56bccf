// The load-balancing pass, which moves the agent's bindings back to controllers in the host's own
// site. The daemon decides how often it runs.
#pragma once

namespace zorv {

// Moves each connected binding whose controller is in another site to the best controller of the
// host's site, and records a change of the host's site. With `quorad.binding.refresh.force`, a
// binding also reconnects within the site once its connection is older than
// `quorad.binding.refresh.interval`.
//
// No binding moves while a paged search is open. The function then returns true, and the caller
// should repeat it soon.
bool refreshBindings();

}  // namespace zorv
