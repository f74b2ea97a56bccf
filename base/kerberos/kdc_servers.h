// Finding the KDCs of a realm for the Kerberos library, and failing over between them.
#pragma once

#include <krb5.h>
#include <netinet/in.h>

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/kerberos/slots.h"

namespace zorv {

// Asks `locateKdcSlot` for the servers of a realm and resolves them to entries like "10.1.2.3:88".
// Returns nothing when the slot leaves the search to the Kerberos library. Throws KerberosException
// KRB5_REALM_CANT_RESOLVE when no server is found.
std::optional<std::vector<std::string>> findKdcServers(const std::string& realm,
                                                       KdcService service);

// Runs `request`, a library call that contacts a KDC or a kpasswd server, and returns its code. A
// controller that doesn't answer is reported to `kdcUnreachableSlot`, and the call is repeated with
// the next controller, three in all. When a KDC's clock and ours differ, one other is asked, and
// the first is reported only if the other accepts the request.
krb5_error_code withKdcFailover(const std::function<krb5_error_code()>& request);

// Whether a server has refused a request because its clock and another one differ. To a server
// whose clock is behind, a ticket that another controller has just issued is "not yet valid".
bool isClockError(krb5_error_code code);

// Reports as unreachable the controllers that `findKdcServers` last returned to this thread.
void reportUnreachableKdcs() noexcept;

// Returns the IPv4 addresses of `host` in network byte order; the list is empty when the lookup
// fails. Controllers are contacted over IPv4 only.
std::vector<in_addr_t> ResolveName(const std::string& host);

}  // namespace zorv
