/*
 * Builds both forms from one constant, so they can't disagree.
 */
#include "base/foundation/version.h"

namespace zorv {

std::string productVersion() { return PRODUCT_VERSION; }
std::string productVersionText() { return "Velmorix " + productVersion(); }

}  // namespace zorv
