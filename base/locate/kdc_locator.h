// The KDC locator, through which the Kerberos library finds its servers.
#pragma once

#include <string>
#include <vector>

#include "base/kerberos/slots.h"

namespace zorv {

// The KDC or password server for `realm`: the one that the calling thread is pinned to, else the
// best controller of the domain.
std::vector<KdcServer> locateKdc(const std::string& realm, KdcService service);

// The best KDC for `realm` that is not named in `tried`; empty when none is up.
std::vector<KdcServer> locateOtherKdc(const std::string& realm,
                                      const std::vector<std::string>& tried);

}  // namespace zorv
