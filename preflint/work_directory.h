// The private directory of a run. The checks work in it, and nothing of it stays on the host.
#pragma once

#include <sys/types.h>

#include <string>

namespace preflint {

// Makes the directory below the temporary root and lets the settings name it. At the end of the
// scope it goes with all that is in it, unless --verbose keeps it. So it does when a signal ends
// the run, after which the process ends by that signal.
//
// Throws StartupFailure.
class WorkDirectory final {
public:
    WorkDirectory();
    WorkDirectory(const WorkDirectory&) = delete;
    WorkDirectory& operator=(const WorkDirectory&) = delete;
    ~WorkDirectory();

private:
    std::string m_before;
};

// The process group that a signal has to end first, 0 when there is none.
void setRunningGroup(pid_t group);

}  // namespace preflint
