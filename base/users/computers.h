// Helpers for computer accounts and their zone data. `findComputerByName` is declared in find.h.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/directory/bindings.h"
#include "base/object/object.h"

namespace zorv {

// Fetches the computers with these SIDs in one search. Each item of `sids` is a SID in any form or
// an extended DN; other items are skipped. Nothing is searched when no item holds a SID.
ADObjectList getComputerObjects(VEDezurBinding& binding, const std::vector<std::string>& sids,
                                CacheOps ops = defaultOps);

// Returns the object to pass to an LDAP update that writes the computer's status to its account.
ADObject packComputerZoneData(const ADObject& computer);

// Returns "HOST.DOMAIN": the account name without its "$", and the domain in upper case.
// `fallbackDomain` is used when the computer's DN names no domain.
std::string getSAMAcctWithDomain(const ADObject& computer, std::string_view fallbackDomain);

}  // namespace zorv
