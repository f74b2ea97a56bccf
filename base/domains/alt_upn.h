// Alternate UPN suffixes: names that may follow the "@" in the user principal names of a forest
// although they are not the names of domains.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

// The local forest publishes the suffix, or `quorad.altupns` lists it.
inline constexpr int ALTUPN_LOCAL_FOREST = 1;
// A trusted forest publishes the suffix.
inline constexpr int ALTUPN_TRUSTED_FOREST = 2;

struct AltUpnDomains {
    // The ALTUPN_ bits that apply; 0 when the text is no alternate suffix. The name of a known
    // domain is never one.
    int where = 0;
    // The forests that publish the suffix, in lower case.
    std::vector<std::string> forests{};
};
// Finds the forests that publish `suffix`, ignoring case.
AltUpnDomains findAltUpnDomains(std::string_view suffix);
inline int isAltUpnSuffix(std::string_view suffix) { return findAltUpnDomains(suffix).where; }

// The suffixes by the name of their forest, all in lower case.
using AltUpnMap = std::map<std::string, std::vector<std::string>>;

// Returns a snapshot of the current table; never null.
std::shared_ptr<const AltUpnMap> getAltUpnMap();
void setAltUpnMap(AltUpnMap map);
// Replaces the suffixes of one forest.
void setAltUpnSuffixes(std::string_view forest, std::vector<std::string> suffixes);

// Saves the table as the setting "altupn". A file that can't be written now is written later.
void writeAltUPNToFile();
// Replaces the table by the setting "altupn", unless that is missing or empty.
void loadAltUPNFromFile();

}  // namespace zorv
