// Telling krb5.conf about the domains that the agent knows. When that happens is the daemon's
// choice.
#pragma once

namespace zorv {

// Writes a realm for each domain of the list, and maps the alternate UPN suffixes to their realms.
// Throws TryAgainException until the agent has started, and what `updateKrb5Conf` throws.
void updateKrb5ConfWithDomains();

}  // namespace zorv
