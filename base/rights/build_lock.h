// Lets one thread of one process at a time replace the cache file. Queries never take this lock.
#pragma once

#include <optional>

#include "base/foundation/gate.h"
#include "safe/deadline.h"
#include "safe/descriptor.h"

namespace zorv::sam {

// Taking the lock also removes the files of builds that were killed. Both functions throw
// SystemException when the lock file can't be opened.
class BuildLock final {
public:
    // Throws TimeoutException at the deadline, and TryAgainException when this thread holds the
    // lock.
    static BuildLock acquire(Deadline deadline);
    // Nothing when anybody holds the lock.
    static std::optional<BuildLock> tryAcquire();

private:
    BuildLock(Gate::Pass pass, Descriptor file);

    Gate::Pass m_pass;
    Descriptor m_file;
};

}  // namespace zorv::sam
