// Computer accounts and their zone data. `findComputerByName` stands in find.h.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/cache/cache_ops.h"
#include "base/directory/bindings.h"
#include "base/object/object.h"

namespace zorv {

// The computers with these SIDs, in one search. An item is a SID in any form or an extended DN;
// other items are passed over, and without any SID nothing is searched.
ADObjectList getComputerObjects(VEDezurBinding& binding, const std::vector<std::string>& sids,
                                CacheOps ops = defaultOps);

// The object with which a computer's account is updated, so that it holds the computer's status.
ADObject packComputerZoneData(const ADObject& computer);

// The computer's account name without "$", a dot, and its domain in upper case. `fallbackDomain`
// stands in when the computer's DN names no domain.
std::string getSAMAcctWithDomain(const ADObject& computer, std::string_view fallbackDomain);

}  // namespace zorv
