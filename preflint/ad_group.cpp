#include "preflint/ad_group.h"

#include "preflint/diagnostics.h"

namespace preflint {

void runAdGroup() { diagLine("Domain Diagnostics:\n"); }

}  // namespace preflint
