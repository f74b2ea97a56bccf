// The host's site and its computer object.
#pragma once

#include <string>
#include <string_view>

#include "base/ldap/binding.h"

namespace zorv {

// Asks the locator for the host's site and records it in `joinedDomain`. When no site is found, the
// old one stays.
void findSite();
// Returns the next closest site of `domain`. An empty name means the joined domain.
std::string getNextClosestSite(std::string_view domain = {});
// Returns the domain's best controller or global catalog if that server is in the host's site.
// Returns an empty name when it is in another site, or when the locator fails.
std::string getBestLocalSiteDC(std::string_view domain, bool globalCatalog);

// Whether the object cache may answer.
enum class UseCache : bool { no, yes };

// Reads this host's computer object through `binding`, or through the joined domain's binding when
// `binding` is null. Throws BaseException ACCOUNT_DISABLED when the directory has no such object,
// and passes on the binding's exceptions.
ADObject findComputer(Binding* binding, UseCache useCache);
// Puts the host's computer object into the cache in such a way that the next start of the agent,
// which knows only the computer's name, finds it there.
void cacheComputer();
// Whether the host's computer object can be read through `binding` and is not disabled. A null
// `binding` means the joined domain's. Never throws.
bool isMachineAccountEnabled(Binding* binding);

}  // namespace zorv
