// The lock that allows only one thread of one process at a time to replace the cache file. Queries
// on an installed file never take it.
#pragma once

#include <optional>

#include "base/foundation/gate.h"
#include "safe/deadline.h"
#include "safe/descriptor.h"

namespace zorv::sam {

// Taking the lock also removes the temporary files of builds that were killed. Both functions throw
// SystemException when the lock file can't be opened.
class BuildLock final {
public:
    // Waits for the lock. Throws TimeoutException at the deadline, and TryAgainException when the
    // calling thread already holds the lock.
    static BuildLock acquire(Deadline deadline);
    // Takes the lock without waiting. Returns nothing when it is already held.
    static std::optional<BuildLock> tryAcquire();

private:
    BuildLock(Gate::Pass pass, Descriptor file);

    Gate::Pass m_pass;
    Descriptor m_file;
};

}  // namespace zorv::sam
