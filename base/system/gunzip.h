// Unpacking what `gzipFile` has made.
#pragma once

#include <string>

namespace zorv {

// Writes the content of `source` into `target`, which appears when it is complete. A file that
// isn't compressed is copied. Returns 0 or an errno value, EBADMSG for a damaged file.
int gunzipFile(const std::string& source, const std::string& target);

}  // namespace zorv
