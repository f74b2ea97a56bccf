// The lines with which the agent's PAM module takes part in logins, and how they get into and out
// of the host's PAM files.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/host/config_lines.h"

namespace zorv {

inline constexpr char PAM_MODULE_PATH[] = "/opt/velmora/system/lib64/security/pam_velmorix.so";

// The default of `pam.config.preceding.authlibs`: modules whose auth lines stay ahead of ours.
inline constexpr char DEFAULT_PRECEDING_AUTHLIBS[] =
    "pam_allowroot,pam_rootok,pam_rhosts_auth,pam_wheel,pam_listfile,pam_mount,libmapr_pam";

// What a PAM file is for, which decides the lines that it gets.
enum class PamFileKind : int {
    // A complete stack: "system-auth", or a service that includes no common stack.
    service = 0,
    commonAuth = 1,
    commonAccount = 2,
    commonSession = 3,
    commonPassword = 4,
    rsh = 5,
    // The file "su" on a host without a common stack, and on a host with a common stack.
    su = 6,
    suBesideCommonStack = 7,
    passwd = 8,
};

// Returns the lines of a file in /etc/pam.d with the agent's lines added. A file that already names
// the agent's module is returned unchanged. Throws ConfFileException when the auth lines have no
// place that directory users get to and that bypasses none of the preceding modules. When rules of
// other files jump over some of this one, `isJumpedInto`, the auth lines may have to stay behind a
// pam_deny that directory users don't pass.
Lines ProcessPAM_D_File(
    Lines lines, PamFileKind kind,
    const std::function<bool()>& isJumpedInto = [] { return false; });

// Returns the lines of /etc/pam.conf with the agent's module commented out for the remote-shell
// services.
Lines ProcessPAMFile(Lines lines);

// Returns the lines of a PAM file without the agent's lines and comments. Rules with the word
// "xrdo" go too, unless they jump, are in `backup`, or there is no backup. Throws ConfFileException
// when the file could then let in users who are refused now.
Lines restorePAMFile(Lines lines, const std::optional<Lines>& backup);

}  // namespace zorv
