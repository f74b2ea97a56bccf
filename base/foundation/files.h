// Reading and writing files whole.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zorv {

// Throws SystemException when the file can't be read.
std::string readFile(const std::string& path);
// The same for a file that only administrators may have written: throws FileSecurityException when
// others could have.
std::string readSecureFile(const std::string& path);

// Replaces the content in one step. A link stays, its target is written; owner and mode stay unless
// another mode is given. Throws SystemException, and then the file is as it was.
void writeFile(const std::string& path, std::string_view content,
               std::optional<mode_t> mode = std::nullopt);

// Renames, and sets the SELinux label for the new place. Throws SystemException.
void renameFile(const std::string& from, const std::string& to);

// The mode for a copy of a file that has this mode and owner. The copy belongs to the caller, so it
// keeps the set-id and sticky bits only when the original is the caller's too.
mode_t modeOfCopy(mode_t mode, uid_t owner);
// Makes `to` a copy of the regular file `from`, with its mode, in one step. A link at `to` is
// replaced, never written through. Throws IOException when there is no such source, and
// SystemException when the copy fails; `to` is then as it was.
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

// The free KiB of the file system that holds `path`, with those reserved for root. Nothing, and a
// warning in the log, when the system doesn't tell.
std::optional<uint64_t> GetFreeSpaceSize(const std::string& path);

// Writes the bytes that can't stand in a file name everywhere as "%2F". The reverse function drops
// zero bytes, and throws BadDataException when a "%" lacks its two digits.
std::string escapeFileName(std::string_view name);
std::string unescapeFileName(std::string_view escaped);

// Where a chain of links ends. Nothing when it goes in a circle or there is no file.
std::optional<std::string> GetSymLinkPath(const std::string& path);

// Removes a file at the end of a scope, unless its name has been taken out.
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
