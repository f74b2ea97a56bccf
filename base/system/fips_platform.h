// What the platform adds to the FIPS policy (base/kerberos/fips.h). This build never starts FIPS
// mode, so everything passes.
#pragma once

#include <string>
#include <string_view>

namespace zorv {

inline std::string fipsFilterText(std::string_view text) { return std::string(text); }
inline bool fipsAlwaysAllowed() { return true; }

// Whether this operating system can have a FIPS mode.
bool isFipsPlatform();

}  // namespace zorv
