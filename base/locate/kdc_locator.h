// Where the Kerberos library finds its controllers.
#pragma once

#include <string>
#include <vector>

#include "base/kerberos/slots.h"

namespace zorv {

// The one that the calling thread has chosen for the realm, else the best one of the domain.
std::vector<KdcServer> locateKdc(const std::string& realm, KdcService service);

}  // namespace zorv
