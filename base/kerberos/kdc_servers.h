// The controllers of a realm, as krb5.conf would list them.
#pragma once

#include <krb5.h>
#include <netinet/in.h>

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/kerberos/slots.h"

namespace zorv {

// Asks `locateKdcSlot` and looks up the names that it gives: "10.1.2.3:88" each. Nothing when it
// leaves the realm to the Kerberos library. Throws KerberosException KRB5_REALM_CANT_RESOLVE when
// there is no controller.
std::optional<std::vector<std::string>> findKdcServers(const std::string& realm,
                                                       KdcService service);

// Makes a call of the Kerberos library that goes to a KDC or a password server, and returns its
// code. A controller that doesn't answer is reported, and the call is repeated with the next one.
krb5_error_code withKdcFailover(const std::function<krb5_error_code()>& request);

// Reports the controllers that `findKdcServers` gave this thread last: they did not answer.
void reportUnreachableKdcs() noexcept;

// The host's IPv4 addresses in network order; none when it is unknown. IPv6 isn't spoken with
// controllers.
std::vector<in_addr_t> ResolveName(const std::string& host);

}  // namespace zorv
