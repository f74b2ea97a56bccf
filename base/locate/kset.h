// The settings that searches read and leave behind.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "base/locate/services.h"
#include "safe/deadline.h"

namespace zorv {

// The joined domain in lower case; empty when this host hasn't joined any.
std::string getKsetDomain();

// What can't be kept is found again next time, so failures are only logged.
void saveToKset(std::string_view name, std::string_view value);

// The controllers that served a domain last: any one, and one that can be written to.
struct FavoriteDC {
    std::string any{};
    std::string writable{};
};
// One for each service, in the order of SERVICES.
using FavoriteDCs = std::array<FavoriteDC, SERVICES.size()>;

// Other users than root keep lists of their own; `preferSystemCopy` reads root's first.
FavoriteDCs getDCListFromKset(std::string_view domain, bool preferSystemCopy = false);
void saveDCListToKset(std::string_view domain, const FavoriteDCs& favorites);

// The controller that served last, of the joined domain when `domain` is empty. Empty when there is
// none, or when it may not be used.
std::string getDCFromKset(std::string_view domain, ServiceType service, bool writable,
                          Deadline deadline = Deadline::never(), bool preferSystemCopy = false);

}  // namespace zorv
