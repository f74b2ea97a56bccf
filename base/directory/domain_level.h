// The functional levels of domains. An empty name is the joined domain. Nothing here throws.
#pragma once

#include <string_view>

namespace zorv {

// Returns the level that the domain's binding read when it connected; -1 when it has never
// connected.
int getDomainLevel(std::string_view domain);

// Whether the level is below Windows Server 2008, and whether it is Windows 2000. Both are false
// while the level is unknown. The answers choose encryption types, so they never come from an
// unauthenticated LDAP ping.
bool DomainLevelIsPreW2K8(std::string_view domain);
bool DomainLevelIsW2K(std::string_view domain);

}  // namespace zorv
