// The checks of the domain and its controllers.
#pragma once

namespace preflint {

// For the domain of the settings. The net group has chosen a DNS server, unless -s named a
// controller.
void runAdGroup();

}  // namespace preflint
