#pragma once

namespace preflint {

// The test DNSSYM: checks that all DNS servers that are not dead list the same number of
// controllers for the domain, with the same addresses.
void checkDnsSymmetry();

}  // namespace preflint
