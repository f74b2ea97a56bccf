// The private directory in which a run keeps its scripts and temporary files.
#pragma once

#include <sys/types.h>

#include <string>

namespace preflint {

// Creates the work directory below the temporary root, changes into it, and stores its path in
// `settings()`. Throws StartupFailure when that fails.
//
// Unless --verbose was given, the directory is removed with its contents at the end of the scope,
// and also when a signal ends the run. The process then still dies of that signal.
class WorkDirectory final {
public:
    WorkDirectory();
    WorkDirectory(const WorkDirectory&) = delete;
    WorkDirectory& operator=(const WorkDirectory&) = delete;
    ~WorkDirectory();

private:
    std::string m_before;
};

// Names the process group of the running script, which is killed when a signal ends the run. 0
// means that no script runs.
void setRunningGroup(pid_t group);

}  // namespace preflint
