// The lock files that the host's account tools take before they edit the account files.
#pragma once

#include <string>
#include <vector>

#include "safe/descriptor.h"

namespace zorv {

// Record locks belong to the whole process, so only one lock set may exist at a time.
class AccountFileLockSet final {
public:
    AccountFileLockSet() = default;
    AccountFileLockSet(const AccountFileLockSet&) = delete;
    AccountFileLockSet& operator=(const AccountFileLockSet&) = delete;
    // Releases the locks that were taken, in reverse order.
    ~AccountFileLockSet();

    // Takes /etc/.pwd.lock, /etc/ptmp, /etc/gtmp and /etc/group.lock without waiting. Returns false
    // at the first lock that it can't take. A lock file whose process has ended is taken over.
    bool acquireAll();

private:
    bool lockPasswordFiles();
    bool createLockFile(const std::string& path);

    Descriptor m_passwordLock;
    std::vector<std::pair<std::string, Descriptor>> m_created;
};

}  // namespace zorv
