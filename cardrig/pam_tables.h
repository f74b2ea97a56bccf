// Which PAM files take part in smart-card logon on each release, and with which rules.
#pragma once

#include <vector>

#include "cardrig/pam_helper.h"

namespace smartcard {

// The files of that major release of the operating system, and those of the screen savers that this
// host has.
std::vector<PAMHelper> activePamSet(int osRelease);

}  // namespace smartcard
