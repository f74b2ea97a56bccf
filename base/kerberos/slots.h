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

// Numbered as among all services of a controller.
enum class KdcService : uint8_t { kdc = 2, kpasswd = 3 };

struct KdcServer {
    std::string host;
    // 0 is the service's own port.
    uint16_t port = 0;
    // The controller's name, for `kdcUnreachableSlot`; `host` may be its address.
    std::string name{};
};

// The controllers of a realm that give tickets or change passwords, best first, without those that
// are known to be dead: the Kerberos library waits some 20 seconds for a silent one. An empty list
// or an exception ends the request with "cannot resolve". Without an answer, which is the default,
// the library looks into krb5.conf and DNS by itself.
Slot<std::optional<std::vector<KdcServer>>(const std::string& realm, KdcService service)>&
locateKdcSlot();

// Is told the name of a controller from `locateKdcSlot` that did not answer, so that the next
// request goes to another one.
Slot<void(const std::string& name)>& kdcUnreachableSlot();

// The names of a domain's controllers that give tickets, best first; those of all sites or just of
// this host's. None when that isn't known.
Slot<std::vector<std::string>(const std::string& domain, bool anySite)>& controllersOfSlot();

// Whether a domain's functional level is below Windows Server 2008, so that it has no AES keys. The
// joined domain when the name is empty. False when that isn't known.
Slot<bool(const std::string& domain)>& domainLevelIsPreW2K8Slot();

// The same for the level of Windows 2000.
Slot<bool(const std::string& domain)>& domainLevelIsW2KSlot();

// A name as users write it, and the domain or UPN suffix found in it; empty when there is none.
struct SplitName {
    std::string name;
    std::string domain;
};

// Splits "name@suffix" where the suffix is a known one. By default at the last "@".
Slot<SplitName(const std::string& name)>& splitUpnSlot();

// The same, and knows distinguished names and "DOMAIN\name" too.
Slot<SplitName(const std::string& name)>& parseNameSlot();

// The user of that name or Unix id, or a null or negative object when there is none. Nothing when
// nobody could be asked. `lookUpUser` keeps the three apart.
Slot<std::optional<ADObject>(const std::string& name)>& findUserSlot();
Slot<std::optional<ADObject>(uid_t uid)>& findUserByUidSlot();

// Whether the user belongs to the group "account@domain". Nothing when nobody could be asked.
Slot<std::optional<bool>(const std::string& userName, const std::string& group)>&
isUserInGroupSlot();

// Forgets the key with which the user can log on while the directory is out of reach. By default
// there is none.
Slot<void(const std::string& userName, int enctype)>& clearUserAuthInfoSlot();

}  // namespace zorv
