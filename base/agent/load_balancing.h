// Bringing the agent's bindings back to the host's own site. How often is the daemon's choice.
#pragma once

namespace zorv {

// Moves each connected binding whose controller is in another site to the best controller of the
// host's site, and follows a change of that site. With `quorad.binding.refresh.force` a binding
// also moves within the site once it is `quorad.binding.refresh.interval` old.
//
// No binding moves while a paged search is open. The result is then true, and asks for the next
// pass to come soon.
bool refreshBindings();

}  // namespace zorv
