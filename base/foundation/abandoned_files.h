#pragma once

#include <string>
#include <string_view>

namespace zorv {

// Removes the temporary files that killed processes left behind while they replaced `path`. `mark`
// is the one that they gave to `FileReplacement::open`. The caller must hold a lock that keeps all
// other writers of `path` out.
void removeAbandonedReplacements(const std::string& path, std::string_view mark);

}  // namespace zorv
