// The "ad" group: the checks of the domain and its controllers.
#pragma once

namespace preflint {

// Runs the group for `settings().domain`. The net group must have run: it chooses the DNS server to
// ask, and has found none only if -s names a controller.
void runAdGroup();

}  // namespace preflint
