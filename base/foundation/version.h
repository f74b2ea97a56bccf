// The release that this build belongs to.
#pragma once

#include <string>

namespace zorv {

// The version number, such as "5.3.0".
std::string productVersion();
// The product's name and the number, such as "Velmorix 5.3.0".
std::string productVersionText();

}  // namespace zorv
