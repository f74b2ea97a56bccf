// Decompresses gzip files, such as those of `gzipFile`.
#pragma once

#include <string>

namespace zorv {

// Decompresses `source` into `target`, which appears only when it is complete. A source that isn't
// compressed is copied. Returns 0 or an errno value; EBADMSG means that the source is damaged.
int gunzipFile(const std::string& source, const std::string& target);

}  // namespace zorv
