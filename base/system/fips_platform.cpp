/*
 * Looks for a few fixed names anywhere in the operating system's name; letter case counts.
 */
#include "base/system/fips_platform.h"

#include "base/system/osversion.h"

namespace zorv {

bool isFipsPlatform() {
    const std::string system = OSVersion().name;
    for (const char* name : {"Red Hat Enterprise Linux", "OS X", "AIX"})
        if (system.find(name) != system.npos) return true;
    return false;
}

}  // namespace zorv
