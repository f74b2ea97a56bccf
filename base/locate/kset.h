// The settings ("kset" files) that searches for controllers read and write.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "base/locate/services.h"
#include "safe/deadline.h"

namespace zorv {

// The joined domain in lower case; empty when this host hasn't joined any.
std::string getKsetDomain();

// Stores a setting. A failure is only logged, since the next search finds the value again.
void saveToKset(std::string_view name, std::string_view value);

// The controllers that last served one service of a domain: `any` one, and a `writable` one.
struct FavoriteDC {
    std::string any{};
    std::string writable{};
};
// One entry for each service, in the order of SERVICES.
using FavoriteDCs = std::array<FavoriteDC, SERVICES.size()>;

// Reads the favorites from the setting "dc.DOMAIN". Users other than root have lists of their own;
// `preferSystemCopy` reads root's list first.
FavoriteDCs getDCListFromKset(std::string_view domain, bool preferSystemCopy = false);
void saveDCListToKset(std::string_view domain, const FavoriteDCs& favorites);

// The favorite controller for `service`; an empty `domain` means the joined domain. Returns an
// empty text when there is no favorite or it is blocked.
std::string getDCFromKset(std::string_view domain, ServiceType service, bool writable,
                          Deadline deadline = Deadline::never(), bool preferSystemCopy = false);

}  // namespace zorv
