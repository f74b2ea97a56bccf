// The stacks that libpam puts together for the services, from all files of /etc/pam.d.
#pragma once

#include <string>

#include "base/host/config_lines.h"

namespace zorv {

inline constexpr char PAM_DIRECTORY[] = "/etc/pam.d/";

// A service may jump over rules that it includes from another file. Throws ConfFileException when
// such a jump would lead to another rule once the file `path` holds the lines `after` instead of
// `before`. Rules that only `before` or only `after` has don't count.
void checkJumpsOfServices(const std::string& path, const Lines& before, const Lines& after);

// Whether auth rules of other files jump over rules of the file `path`.
bool isJumpedInto(const std::string& path);

}  // namespace zorv
