// The "net" group: the checks of name resolution and of the local SSH daemon.
#pragma once

namespace preflint {

// Runs the group. Returns false when the ad group can't run: no DNS server is usable, or, with -s,
// the named server has no address.
bool runNetGroup();

}  // namespace preflint
