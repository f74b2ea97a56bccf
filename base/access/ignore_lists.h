// The files /etc/velmorix/uid.ignore and gid.ignore, from which name-service clients learn the ids
// of the local accounts that `nss.user.ignore` and `nss.group.ignore` name. Ranges such as
// "100 - 200" that an administrator wrote into these files are kept.
#pragma once

namespace zorv {

enum class IgnoreListUpdate { ifOutdated, forced };

// Writes the two files anew. Returns 0, or 1 when a file could not be made and is as it was.
int UpdateIgnoreList(IgnoreListUpdate update);

}  // namespace zorv
