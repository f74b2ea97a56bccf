// What this folder asks of the folders that stand on it. None of these is called under a lock.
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

// Starts a change of the machine's password to a new random one, without using the credential
// cache, because the KDC refuses the keys in the keytab. Returns false when nobody can do so, which
// is the default.
Slot<bool()>& changeMachinePasswordSlot();

}  // namespace zorv
