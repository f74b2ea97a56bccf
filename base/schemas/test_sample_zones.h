// For tests: the zones of the sample domain, read and changed behind our own code's back.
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

// Records without a changetype add an entry.
inline void applyLdif(const std::string& ldif) {
    outputOf(std::string("$ON_DC1 ldbmodify") + SAMPLE_DATABASE + "2>&1 <<'END'\n" + ldif +
             "\nEND");
}

// The sorted lines of LDIF, those of DNs included, that `ldbsearch` shows for the entries at and
// below `base`.
inline std::vector<std::string> ldbSearch(const std::string& base, const std::string& attributes,
                                          const std::string& filter = "(objectClass=*)") {
    const std::string ldif =
        outputOf(std::string("$ON_DC1 ldbsearch") + SAMPLE_DATABASE + "-b '" + base + "' '" +
                 filter + "' " + attributes + " | sed -z 's/\\n //g' | sed '/^#/d; /^ref:/d'");
    std::vector<std::string> lines = tokenize(ldif, "\n");
    std::ranges::sort(lines);
    return lines;
}

// The value of an attribute that the entry has once, as `ldbsearch` shows it.
inline std::string ldbValue(const std::string& dn, const std::string& attribute) {
    for (const std::string& line : ldbSearch(dn, "-s base " + attribute))
        if (line.starts_with(attribute + ": ")) return line.substr(attribute.size() + 2);
    return {};
}

}  // namespace zorv
