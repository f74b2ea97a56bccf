// A lock between processes, in the form of a file that exists as long as a process holds the lock.
#pragma once

#include <string>

#include "safe/deadline.h"

namespace zorv {

class LockFile final {
public:
    explicit LockFile(std::string path) : m_path(std::move(path)) {}
    LockFile(const LockFile&) = delete;
    LockFile& operator=(const LockFile&) = delete;
    ~LockFile() { release(); }

    // Takes the lock, waiting while another process holds it. A lock file that a dead process left
    // behind is taken over once it is a minute old. Returns 0 or an errno value; EEXIST means that
    // the deadline passed.
    int create(Deadline deadline);
    void release();

private:
    std::string m_path;
    int m_descriptor = -1;
};

}  // namespace zorv
