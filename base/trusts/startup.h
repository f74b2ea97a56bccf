// To be called once, when an agent is created.
#pragma once

namespace zorv {

// From then on the search for controllers can ask domains for their trusts.
void startTrusts();

}  // namespace zorv
