#pragma once

namespace preflint {

// Checks each domain that the one of the settings trusts, and those that a trusted forest brings.
void runTrustChecks();

}  // namespace preflint
