// Domains and controllers that the configuration keeps this host away from.
#pragma once

#include <string_view>

#include "base/locate/services.h"
#include "safe/deadline.h"

namespace zorv {

// The joined domain never is.
// Throws ConfFileException while the file of such a list is refused.
bool isDomainBlocked(std::string_view domain);

// Whether a controller may not be used for the domain, be it that its name is excluded or that the
// configuration lists others.
bool isDCBlocked(std::string_view dc, std::string_view domain, ServiceType service,
                 Deadline deadline = Deadline::never());

// False for realms and trusts of which only the tickets matter.
bool isDirectoryDomain(std::string_view domain);

}  // namespace zorv
