// The calls from this folder to higher layers. None of them is made under a lock.
#pragma once

#include "base/cache/cache_ops.h"
#include "base/foundation/slot.h"
#include "base/object/object.h"

namespace zorv {

// Decides a user's shell, system rights and expiry time, and writes them into the object. The
// default throws.
Slot<void(const ADObject& user, CacheOps ops)>& setShellSlot();

// Runs the agent's second start-up stage, and returns at once when that is over or under way. A
// binding calls it whenever it connects: before the attempt, or after it when the binding comes
// back from disconnected mode. The default does nothing.
Slot<void()>& postStartSlot();

// Whether one of the host's zones is in the domain, whose name is in upper case. The default says
// no: a host without zones needs only the joined domain.
Slot<bool(const std::string& domain)>& isZoneDomainSlot();

// Called when the KDC refuses the keytab's keys. It completes an interrupted password change, or
// sets a new password for an account that was reset. Returns false when another change is under
// way. The default does nothing and returns false.
Slot<bool()>& changeMachinePasswordSlot();

}  // namespace zorv
