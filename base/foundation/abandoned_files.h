#pragma once

#include <string>
#include <string_view>

namespace zorv {

// Removes the temporary files that a FileReplacement of `path` with this mark has left behind when
// its process was killed. The caller holds a lock that keeps all other writers of `path` out.
void removeAbandonedReplacements(const std::string& path, std::string_view mark);

}  // namespace zorv
