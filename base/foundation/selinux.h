// SELinux labels of files.
#pragma once

#include <string>

namespace zorv {

// Gives the file the label that the policy wants at its path, as a file needs that is new there.
// (One that replaces another already has that one's.) Does nothing without SELinux; a failure is
// logged with the advice to run restorecon.
void RestoreFileSELinuxLabel(const std::string& path);

// Changes only the type in the file's label. Does nothing without SELinux; a failure is logged in
// the same way.
void AdjustSELinuxLabelType(const std::string& path, const std::string& type);

}  // namespace zorv
