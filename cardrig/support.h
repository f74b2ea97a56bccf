// Whether this host is set up for smart-card logon, and switching that on and off.
#pragma once

#include <string>

#include "cardrig/pam_helper.h"

namespace smartcard {

// The major release of the operating system; 0 when it is unknown.
int osMajorRelease();

// Returns the path of the PKCS#11 module to load. That is the configured module, or the release's
// default when the configured module doesn't exist or is the product's own link.
std::string verifyPKCS11Module(int osRelease);

// Returns the status that all PAM files of the release share. Returns `inconsistent` when their
// statuses differ, or when they are enabled and the product's own link to the module is missing.
PamStatus doStatus(int osRelease);

// Switches smart-card logon on or off. No PAM file is written unless all of them can be changed.
// Returns false, after a message, when it didn't work.
bool changeStatusWrapper(bool enable, int osRelease);

}  // namespace smartcard
