// Where this host is, and which directory object stands for it.
#pragma once

#include <string>
#include <string_view>

#include "base/ldap/binding.h"

namespace zorv {

// Asks for the host's site and records it in `joinedDomain`. Without an answer the old site stays.
void findSite();
// An empty name is the joined domain.
std::string getNextClosestSite(std::string_view domain = {});
// The domain's best controller or global catalog when it is in the host's site; empty when it is
// not, or when that can't be learned.
std::string getBestLocalSiteDC(std::string_view domain, bool globalCatalog);

// Whether the object cache may answer.
enum class UseCache : bool { no, yes };

// This host's computer object, through `binding` or, when that is null, the joined domain's. Throws
// BaseException 1027 when the directory has none, and what the binding throws when it can't be
// asked.
ADObject findComputer(Binding* binding, UseCache useCache);
// Whether the directory shows, through the binding, a computer object that is not disabled. Never
// throws.
bool isMachineAccountEnabled(Binding* binding);

}  // namespace zorv
