/*
 * Scans the directory of `path` and deletes each entry named like `path` plus `mark`, a dot and
 * six more characters. A directory that can't be read ends the scan silently.
 */
#include "base/foundation/abandoned_files.h"

#include <unistd.h>

#include <filesystem>

namespace zorv {

void removeAbandonedReplacements(const std::string& path, std::string_view mark) {
    namespace fs = std::filesystem;
    constexpr size_t RANDOM_CHARACTERS = 6;
    const std::string prefix = path + std::string(mark) + ".";
    std::error_code error;
    for (fs::directory_iterator entry(fs::path(path).parent_path(), error);
         !error && entry != fs::directory_iterator(); entry.increment(error)) {
        const std::string& name = entry->path().native();
        // The exact length spares longer names that merely share the prefix.
        if (name.starts_with(prefix) && name.size() == prefix.size() + RANDOM_CHARACTERS)
            unlink(name.c_str());
    }
}

}  // namespace zorv
