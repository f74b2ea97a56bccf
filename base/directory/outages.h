// Whose outage it is when a domain can't be asked.
//
// Without the joined domain, or the domain of one of the host's zones, an answer is the last cached
// one or an error. Of any other domain only the contribution is missing: a list or a walk goes on
// without it, and is tried again later. An answer that says "no such account" must still throw when
// the missing domain might have had the account.
#pragma once

#include <string_view>

#include "base/foundation/exception.h"

namespace zorv {

// Stands for the forest's global catalog where a domain's name is wanted.
inline constexpr char GLOBAL_CATALOG[] = "$";

// Whether the domain, given in any case, is the joined one or holds one of the host's zones.
bool isOwnDomain(std::string_view domain);

// Whether the failure occurred while another domain than the host's own, or the global catalog, was
// being asked.
bool isOtherDomainsFailure(const ZORVException& error);

}  // namespace zorv
