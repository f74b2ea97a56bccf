// Reading the alternate UPN suffixes of the local forest and of trusted forests from the directory.
// When the local forest can't be asked, nothing changes.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace zorv {

// The local forest's suffixes in lower case; none when `quorad.local.forest.altupn.lookup` is
// false. Nothing when the directory could not be asked.
std::optional<std::vector<std::string>> fetchAltUPN4LocalForest();

// Replaces the local forest's suffixes in memory. Returns whether that was done.
bool updateAltUPN4LocalForest();
// The same, and saves the table.
void updateLocalAltUPNAndKset();

// Replaces and saves the whole table; the suffixes of trusted forests come from the domain list. A
// forest whose entry there says nothing about suffixes keeps those that it had.
void updateAltUPNSuffixList();

}  // namespace zorv
