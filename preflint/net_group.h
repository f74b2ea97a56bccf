// The checks of name look-ups and of what this host offers the network.
#pragma once

namespace preflint {

// False when the domain can't be looked up, so that there is no use in going on.
bool runNetGroup();

}  // namespace preflint
