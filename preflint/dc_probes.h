// Probes the domain's controllers: whether their ports answer, and whether they belong to the
// domain.
#pragma once

#include <cstddef>

namespace preflint {

// Probes at most `limit` controllers of `settings().domain`, in the order of their names. Reports
// the tests DADIR, ADPORT and ADDC.
void probeDomainControllers(size_t limit);

}  // namespace preflint
