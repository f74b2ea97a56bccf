// SELinux labels of files.
#pragma once

#include <string>

namespace zorv {

// Gives the file the label that the SELinux policy prescribes for its path. Call it for a file that
// is new at its path; FileReplacement keeps the label of a replaced file by itself. Does nothing
// without SELinux. A failure is only logged, with the advice to run restorecon.
void RestoreFileSELinuxLabel(const std::string& path);

// Sets the type in the file's label to `type`, and keeps the rest of the label. Does nothing
// without SELinux. A failure is only logged.
void AdjustSELinuxLabelType(const std::string& path, const std::string& type);

}  // namespace zorv
