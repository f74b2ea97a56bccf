// Users whose tickets the agent renews without end, for jobs that run in their names. Their caches
// and keytabs stay when they log off.
#pragma once

#include <string>

namespace zorv {

// Whether the configuration names the user, by a Unix name, or a group of the user. Throws
// BaseException NETWORK_ERROR when the directory could not be asked.
bool IsInInfiniteRenewalList(const std::string& userName);

}  // namespace zorv
