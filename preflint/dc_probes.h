// Whether the controllers of the domain answer, and are what they seem to be.
#pragma once

#include <cstddef>

namespace preflint {

// Those of the domain of the settings, `limit` of them at most.
void probeDomainControllers(size_t limit);

}  // namespace preflint
