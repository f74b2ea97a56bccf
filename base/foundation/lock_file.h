// A lock between processes: a file that exists as long as somebody holds it.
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

    // Waits for other holders. One whose file is older than a minute has died. Returns 0 or an
    // errno value, EEXIST when the deadline has passed.
    int create(Deadline deadline);
    void release();

private:
    std::string m_path;
    int m_descriptor = -1;
};

}  // namespace zorv
