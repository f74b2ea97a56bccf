// Generates /etc/velmorix/uid.ignore and gid.ignore for name-service clients. The files list the
// ids of the local accounts that `nss.user.ignore` and `nss.group.ignore` name. Ranges such as "100
// - 200" that an administrator wrote into them are kept.
#pragma once

namespace zorv {

enum class IgnoreListUpdate { ifOutdated, forced };

// Regenerates the two files. Returns 0 on success, and 1 when a file could not be written; that
// file is then unchanged.
int UpdateIgnoreList(IgnoreListUpdate update);

}  // namespace zorv
