// Which of the host's PAM files get the agent's lines. That depends on how the distribution
// arranges them.
#pragma once

namespace zorv {

// The defaults of `pam.config.program.ignore` and `pam.config.program.check`.
inline constexpr char DEFAULT_IGNORED_SERVICES[] = "useradd,shadow";
inline constexpr char DEFAULT_CHECKED_SERVICES[] = "ftp,pure-ftpd,vsftpd,wu-ftpd,xrdo,sasauth";

// Adds the agent's lines to the host's PAM files. A file that can't be edited, or not without harm,
// stays as it is; once the others are done, a SystemException names it. Also throws SystemException
// when a file can't be created or renamed, and NotFoundException when the PAM directory can't be
// listed.
void editPamFiles();

// Takes the agent's lines out of all PAM files. Returns 0, or the result of the last file that
// failed.
int restorePamFiles();

}  // namespace zorv
