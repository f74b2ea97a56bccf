// The functional levels of domains. An empty name is the joined domain. Nothing here throws.
#pragma once

#include <string_view>

namespace zorv {

// What the domain's binding learned when it connected; -1 when it never has.
int getDomainLevel(std::string_view domain);

// Both are false while the level isn't known. They choose encryption types, so they never rest on a
// datagram that anybody could have sent.
bool DomainLevelIsPreW2K8(std::string_view domain);
bool DomainLevelIsW2K(std::string_view domain);

}  // namespace zorv
