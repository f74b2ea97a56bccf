// The platform's part of the FIPS policy in base/kerberos/fips.h. This build never enters FIPS
// mode, so nothing is filtered or refused.
#pragma once

#include <string>
#include <string_view>

namespace zorv {

inline std::string fipsFilterText(std::string_view text) { return std::string(text); }
inline bool fipsAlwaysAllowed() { return true; }

// Whether the operating system is one that offers a FIPS mode.
bool isFipsPlatform();

}  // namespace zorv
