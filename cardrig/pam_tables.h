// Which PAM files take part in smart-card logon on each release, and with which rules.
#pragma once

#include <vector>

#include "cardrig/pam_helper.h"

namespace smartcard {

// Returns the PAM files to edit: the files of that major release of the operating system, and the
// files of the screen savers that are installed.
std::vector<PAMHelper> activePamSet(int osRelease);

}  // namespace smartcard
