// Who offers a service in a domain: what the configuration says, else DNS.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/locate/server_entry.h"
#include "base/locate/services.h"
#include "safe/deadline.h"

namespace zorv {

// In the order of the answer; those of the site only, when there is one. Nothing when DNS knows no
// server that may be used. Empty when the configuration names servers, none of which exists. Throws
// as the look-ups do when nobody could tell.
std::optional<ServerList> PropLookup(ServiceType service, std::string_view domain,
                                     std::string_view site = {},
                                     Deadline deadline = Deadline::never());

// The property that names the domain's servers, if the administrator has set it.
std::string configuredServersKey(ServiceType service, std::string_view domain);

}  // namespace zorv
