// Writes the domains that the agent knows into krb5.conf. The daemon decides when that happens.
#pragma once

namespace zorv {

// Writes a realm for each domain of the domain list, and maps the alternate UPN suffixes to their
// realms. Throws TryAgainException until the agent has started, and passes on the exceptions of
// `updateKrb5Conf`.
void updateKrb5ConfWithDomains();

}  // namespace zorv
