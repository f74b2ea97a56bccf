// Reading, writing and copying whole files, and helpers for file names.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zorv {

// The content of a file. Throws SystemException when the file can't be read.
std::string readFile(const std::string& path);
// Like `readFile`, for a file that only administrators may have written. Throws
// FileSecurityException when the file is missing or fails the checks of `SecureOpenForReading`.
std::string readSecureFile(const std::string& path);

// Replaces the content of a file atomically. When `path` is a link, its target is written. The file
// keeps its owner and, unless `mode` is given, its mode; the default for a new file is 0644. Throws
// SystemException, and the file is then unchanged.
void writeFile(const std::string& path, std::string_view content,
               std::optional<mode_t> mode = std::nullopt);

// Renames a file and gives it the SELinux label of its new path. Throws SystemException.
void renameFile(const std::string& from, const std::string& to);

// The mode for a copy of a file that has this mode and owner. The copy belongs to the caller, so it
// keeps the set-id and sticky bits only when the original is the caller's too.
mode_t modeOfCopy(mode_t mode, uid_t owner);
// Copies the regular file `from`, with its mode, to `to`, which is replaced atomically. A link at
// `to` is replaced, never written through. Throws IOException when `from` is missing or not a
// regular file, and SystemException when the copy fails; `to` is then unchanged.
void copyFile(const std::string& from, const std::string& to);
// Copies each regular file of the directory `from` whose name contains a match of `pattern`, an
// extended regular expression in which "^" and "$" never match. Throws BadDataException for a bad
// pattern, NotFoundException when `from` can't be listed, and what `copyFile` throws.
void CopyFiles(const std::string& from, const std::string& to, const std::string& pattern);

// The names of the entries of a directory, without "." and "..", in no particular order. Throws
// NotFoundException when the directory can't be listed.
std::vector<std::string> namesInDirectory(const std::string& directory);

// The permission bits (at most 0777) and the size of a file. Both follow links, and throw
// SystemException when there is no such file.
mode_t getFileMode(const std::string& path);
uint64_t getFileSize(const std::string& path);

// The last component of a path: "lib" for "/usr/lib/", "/" for the root, "." for the empty path.
std::string baseName(std::string_view path);
// The directory with a slash at its end. The empty text stays empty.
std::string addTrailingSlash(std::string_view directory);

// The free space, in KiB, of the file system that holds `path`, including the space reserved for
// root. Returns nothing, and logs a warning, when `statvfs` fails.
std::optional<uint64_t> GetFreeSpaceSize(const std::string& path);

// Percent-encodes the bytes that some file systems don't allow in a name: "/" becomes "%2F".
// `unescapeFileName` reverses that and drops zero bytes; it throws BadDataException when a "%" is
// not followed by two hexadecimal digits.
std::string escapeFileName(std::string_view name);
std::string unescapeFileName(std::string_view escaped);

// The absolute path of the file, with all symbolic links resolved; nothing when the file is missing
// or the links form a loop.
std::optional<std::string> GetSymLinkPath(const std::string& path);

// Removes a file at the end of the scope, unless `keep` was called.
class AutoFileDelete final {
public:
    explicit AutoFileDelete(std::string path) : m_path(std::move(path)) {}
    AutoFileDelete(const AutoFileDelete&) = delete;
    AutoFileDelete& operator=(const AutoFileDelete&) = delete;
    ~AutoFileDelete();

    const std::string& path() const { return m_path; }
    void keep() { m_path.clear(); }

private:
    std::string m_path;
};

}  // namespace zorv
