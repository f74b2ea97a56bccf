#pragma once

namespace preflint {

// For -X: logs on to `settings().domain` and runs the ad group for each domain that it trusts,
// following forest trusts to their further domains. A failed logon is reported as the test TRUST.
void runTrustChecks();

}  // namespace preflint
