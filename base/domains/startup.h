// To be called once, when an agent is created.
#pragma once

namespace zorv {

// From then on the lower layers learn from here whether there is an agent, what kind of trust leads
// to a domain, and how a user's name is split.
void startDomains();

}  // namespace zorv
