// Whether this host is set up for smart-card logon, and switching that on and off.
#pragma once

#include <string>

#include "cardrig/pam_helper.h"

namespace smartcard {

// The major release of the operating system; 0 when it is unknown.
int osMajorRelease();

// The PKCS#11 module to load: the configured one, or the default of the release when that doesn't
// exist or is the product's own link.
std::string verifyPKCS11Module(int osRelease);

// What all PAM files of the release agree on; `inconsistent` when they don't, or when they are
// enabled and the product's own link to the module is missing.
PamStatus doStatus(int osRelease);

// Switches smart-card logon on or off. No PAM file is written unless all of them can be changed.
// Returns false, after a message, when it didn't work.
bool changeStatusWrapper(bool enable, int osRelease);

}  // namespace smartcard
