// Users whose tickets the agent renews without end, for jobs that run in their names. Their caches
// and keytabs stay when they log off.
#pragma once

#include <string>

namespace zorv {

// Whether `krb5.cache.infinite.renewal.batch.users` lists the user with the Unix name `userName`,
// or `krb5.cache.infinite.renewal.batch.groups` lists one of the user's groups. Throws
// BaseException NETWORK_ERROR when the directory could not be asked.
bool IsInInfiniteRenewalList(const std::string& userName);

}  // namespace zorv
