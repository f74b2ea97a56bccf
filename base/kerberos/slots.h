// What this folder asks of higher layers.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/foundation/slot.h"
#include "base/object/object.h"

namespace zorv {

// The numbers are those of `ServiceType` in base/locate.
enum class KdcService : uint8_t { kdc = 2, kpasswd = 3 };

struct KdcServer {
    std::string host;
    // 0 means the service's default port.
    uint16_t port = 0;
    // The controller's name, for `kdcUnreachableSlot`; `host` may be its address.
    std::string name{};
};

// Returns the KDCs or kpasswd servers of a realm, best first. Servers that are known to be dead
// must be left out, since the Kerberos library waits about 20 seconds for a silent server. An empty
// list or an exception fails the request with KRB5_REALM_CANT_RESOLVE. The default returns nothing,
// and the library then searches krb5.conf and DNS itself.
Slot<std::optional<std::vector<KdcServer>>(const std::string& realm, KdcService service)>&
locateKdcSlot();

// Returns a live KDC of a realm other than those named in `tried`, or an empty list when none is
// known.
Slot<std::vector<KdcServer>(const std::string& realm, const std::vector<std::string>& tried)>&
locateOtherKdcSlot();

// Receives the name of a controller from `locateKdcSlot` that did not answer, so that the next
// request goes to another controller.
Slot<void(const std::string& name)>& kdcUnreachableSlot();

// Returns the host names of a domain's KDCs, best first: of all sites with `anySite`, otherwise of
// this host's site. The list is empty when they are not known.
Slot<std::vector<std::string>(const std::string& domain, bool anySite)>& controllersOfSlot();

// Whether a domain's functional level is below Windows Server 2008, so that it has no AES keys. An
// empty name means the joined domain. False when the level is not known.
Slot<bool(const std::string& domain)>& domainLevelIsPreW2K8Slot();

// Whether a domain's functional level is Windows 2000. False when the level is not known.
Slot<bool(const std::string& domain)>& domainLevelIsW2KSlot();

// A user name split into the name proper and its domain or UPN suffix. `domain` is empty when the
// name has neither.
struct SplitName {
    std::string name;
    std::string domain;
};

// Splits "name@suffix" if the suffix is a known domain or UPN suffix. The default splits at the
// last "@".
Slot<SplitName(const std::string& name)>& splitUpnSlot();

// Like `splitUpnSlot`, and also understands distinguished names and "DOMAIN\name".
Slot<SplitName(const std::string& name)>& parseNameSlot();

// Find a user by name or by uid. The result is a null or negative object when there is no such
// user, and nothing when the directory could not be asked. `lookUpUser` is the convenient way to
// call them.
Slot<std::optional<ADObject>(const std::string& name)>& findUserSlot();
Slot<std::optional<ADObject>(uid_t uid)>& findUserByUidSlot();

// Whether the user is a member of `group`, which is written "sAMAccountName@domain". Returns
// nothing when the directory could not be asked.
Slot<std::optional<bool>(const std::string& userName, const std::string& group)>&
isUserInGroupSlot();

// Deletes the stored key with which the user can log on offline. The default does nothing.
Slot<void(const std::string& userName, int enctype)>& clearUserAuthInfoSlot();

}  // namespace zorv
