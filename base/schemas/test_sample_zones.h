// For tests: reads and changes the zones of the sample domain directly in the controller's
// database.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "base/dns/test_daemon.h"
#include "base/foundation/text.h"

namespace zorv {

inline std::string sampleZoneDN(const std::string& name) {
    return "CN=" + name + ",OU=Zones,DC=corp,DC=test";
}

inline constexpr char SAMPLE_DATABASE[] =
    " -H /mnt/private/sam.ldb --configfile=/mnt/etc/smb.conf ";

// Applies LDIF to the sample domain. A record without a changetype adds an entry.
inline void applyLdif(const std::string& ldif) {
    outputOf(std::string("$ON_DC1 ldbmodify") + SAMPLE_DATABASE + "2>&1 <<'END'\n" + ldif +
             "\nEND");
}

// Returns the LDIF lines, including the DNs, that `ldbsearch` prints for the entries at and below
// `base`. The lines are sorted.
inline std::vector<std::string> ldbSearch(const std::string& base, const std::string& attributes,
                                          const std::string& filter = "(objectClass=*)") {
    const std::string ldif =
        outputOf(std::string("$ON_DC1 ldbsearch") + SAMPLE_DATABASE + "-b '" + base + "' '" +
                 filter + "' " + attributes + " | sed -z 's/\\n //g' | sed '/^#/d; /^ref:/d'");
    std::vector<std::string> lines = tokenize(ldif, "\n");
    std::ranges::sort(lines);
    return lines;
}

// Returns the value of a single-valued attribute, as `ldbsearch` prints it.
inline std::string ldbValue(const std::string& dn, const std::string& attribute) {
    for (const std::string& line : ldbSearch(dn, "-s base " + attribute))
        if (line.starts_with(attribute + ": ")) return line.substr(attribute.size() + 2);
    return {};
}

}  // namespace zorv
