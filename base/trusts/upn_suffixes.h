// Reads the alternate UPN suffixes of the local forest and of trusted forests into the table of
// alt_upn.h. When the local forest can't be asked, the table stays unchanged.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace zorv {

// Reads the local forest's suffixes, in lower case. The list is empty when
// `quorad.local.forest.altupn.lookup` is false. Returns nothing when the directory can't be asked.
std::optional<std::vector<std::string>> fetchAltUPN4LocalForest();

// Replaces the local forest's suffixes in memory. Returns whether that was done.
bool updateAltUPN4LocalForest();
// Calls `updateAltUPN4LocalForest` and, if that succeeds, saves the table as the setting "altupn".
void updateLocalAltUPNAndKset();

// Rebuilds and saves the whole table. The suffixes of trusted forests come from the domain list; a
// forest whose entry has no forest trust information keeps its previous suffixes.
void updateAltUPNSuffixList();

}  // namespace zorv
