// The lock files with which the host's tools keep each other out of the account files.
#pragma once

#include <string>
#include <vector>

#include "safe/descriptor.h"

namespace zorv {

// Record locks belong to the process, so only one set may exist in it at a time.
class AccountFileLockSet final {
public:
    AccountFileLockSet() = default;
    AccountFileLockSet(const AccountFileLockSet&) = delete;
    AccountFileLockSet& operator=(const AccountFileLockSet&) = delete;
    // Gives back the locks that were taken, the last one first.
    ~AccountFileLockSet();

    // Takes /etc/.pwd.lock, /etc/ptmp, /etc/gtmp and /etc/group.lock without waiting, and stops at
    // the first one that it can't have. A lock file whose process has ended is taken over.
    bool acquireAll();

private:
    bool lockPasswordFiles();
    bool createLockFile(const std::string& path);

    Descriptor m_passwordLock;
    std::vector<std::pair<std::string, Descriptor>> m_created;
};

}  // namespace zorv
