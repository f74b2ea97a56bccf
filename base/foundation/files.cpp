/*
 * Reads, writes, renames and copies whole files, and offers helpers for names, sizes and
 * directories. Reading and copying share `contentOf`, while writing and copying go through
 * `replaceFile`; a path that did not exist before then gets its SELinux label restored. Most
 * failures become exceptions that carry the error number, but `GetFreeSpaceSize` and
 * `GetSymLinkPath` return nothing instead.
 */
#include "base/foundation/files.h"

#include <fcntl.h>
#include <regex.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <memory>

#include "base/foundation/exception.h"
#include "base/foundation/hex.h"
#include "base/foundation/logger.h"
#include "base/foundation/selinux.h"
#include "base/foundation/text.h"
#include "safe/descriptor.h"
#include "safe/read_file.h"
#include "safe/replace_file.h"
#include "safe/secure_open.h"

namespace zorv {

namespace {

LogCategory logger("util.file");

std::string contentOf(const Descriptor& file, const std::string& path) {
    std::string content;
    if (const int error = readAll(file, &content)) throwSystemError("Cannot read " + path, error);
    return content;
}

struct stat statusOf(const std::string& path) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0) throwSystemError("Cannot stat " + path);
    return status;
}

}  // namespace

std::string readFile(const std::string& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (file < 0) throwSystemError("Cannot open " + path);
    return contentOf(file, path);
}

// The content is read through the descriptor that passed the check, not by opening the path again.
// The reason for a refusal becomes the exception's code.
std::string readSecureFile(const std::string& path) {
    int refused;
    const Descriptor file(SecureOpenForReading(path.c_str(), &refused));
    if (file < 0) throw FileSecurityException(path, refused);
    return contentOf(file, path);
}

void writeFile(const std::string& path, std::string_view content, std::optional<mode_t> mode) {
    // Resolving links first makes the replacement hit the file behind a link and leaves the link
    // in place. A missing file or a dangling link resolves to nothing, and `path` itself is
    // written.
    const auto existing = GetSymLinkPath(path);
    const std::string& target = existing ? *existing : path;
    auto attributes = FileReplacement::attributesOf(target, {.mode = 0644});
    if (mode) attributes.mode = *mode;
    if (const int error = replaceFile(target, content, attributes))
        throwSystemError("Cannot write " + path, error);
    if (!existing) RestoreFileSELinuxLabel(target);
}

void renameFile(const std::string& from, const std::string& to) {
    if (rename(from.c_str(), to.c_str()) != 0)
        throwSystemError("Unable to rename \"" + from + "\" to \"" + to + "\"");
    // A renamed file keeps the label of its old place, so the label for the new one has to be set.
    RestoreFileSELinuxLabel(to);
}

// A set-user-ID bit lends the identity of a file's owner, so the special bits survive only if the
// source belongs to the effective user: 04755 stays 04755 then, and becomes 0755 otherwise.
mode_t modeOfCopy(mode_t mode, uid_t owner) {
    return mode & (owner == geteuid() ? ALLPERMS : ACCESSPERMS);
}

void copyFile(const std::string& from, const std::string& to) {
    // Without O_NONBLOCK, opening a FIFO that has no writer would hang before the check for a
    // regular file could reject it.
    const Descriptor source(open(from.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status;
    if (source < 0 || fstat(source, &status) != 0) {
        // Saved at once, because building the message may change `errno`.
        const int error = errno;
        throw IOException(
            "Failed to get real path for file:'" + from + "'\n: " + safeStrerror(error), error);
    }
    if (!S_ISREG(status.st_mode)) throw IOException(from + " is not a regular file", EINVAL);
    const mode_t mode = modeOfCopy(status.st_mode, status.st_uid);
    // Has to be asked before `replaceFile` creates the file.
    const bool isNew = access(to.c_str(), F_OK) != 0;
    if (const int error = replaceFile(to, contentOf(source, from), {.mode = mode}))
        throwSystemError("Cannot write " + to, error);
    if (isNew) RestoreFileSELinuxLabel(to);
}

// The pattern is an extended regular expression. Entries that are not regular files are skipped,
// and if one copy fails, the files copied before it remain.
void CopyFiles(const std::string& from, const std::string& to, const std::string& pattern) {
    regex_t compiled;
    if (const int error = regcomp(&compiled, pattern.c_str(), REG_EXTENDED | REG_NOSUB)) {
        char reason[256];
        regerror(error, &compiled, reason, sizeof reason);
        throw BadDataException(std::string("CopyFiles: Error compiling pattern: ") + reason, error);
    }
    // Created only after a successful compilation; it frees the expression even when `copyFile`
    // throws.
    const std::unique_ptr<regex_t, decltype(&regfree)> release(&compiled, regfree);

    for (const std::string& name : namesInDirectory(from)) {
        std::error_code ignored;
        if (std::filesystem::is_regular_file(from + "/" + name, ignored) &&
            regexec(&compiled, name.c_str(), 0, nullptr, REG_NOTBOL | REG_NOTEOL) == 0)
            copyFile(from + "/" + name, to + "/" + name);
    }
}

// The names come in no particular order and include subdirectories. An error midway discards the
// names already collected.
std::vector<std::string> namesInDirectory(const std::string& directory) {
    std::vector<std::string> names;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(directory, error), end; !error && entry != end;
         entry.increment(error))
        names.push_back(entry->path().filename());
    if (error)
        throw NotFoundException("Cannot open directory " + directory + ": " + error.message(),
                                error.value());
    return names;
}

mode_t getFileMode(const std::string& path) { return statusOf(path).st_mode & ACCESSPERMS; }

uint64_t getFileSize(const std::string& path) { return statusOf(path).st_size; }

std::string baseName(std::string_view path) {
    if (path.empty()) return ".";
    const std::vector<std::string> components = tokenize(path, "/");
    return components.empty() ? "/" : components.back();
}

// An empty directory stays empty, since a slash would turn a relative path into one from the root.
std::string addTrailingSlash(std::string_view directory) {
    return std::string(directory) + (directory.empty() || directory.ends_with('/') ? "" : "/");
}

std::optional<uint64_t> GetFreeSpaceSize(const std::string& path) {
    struct statvfs status;
    // The result is in KiB: 1048576 free blocks of 4096 bytes give 1024 * 4096 = 4194304, which is
    // 4 GiB. Dividing first rounds down to whole groups of 1024 blocks.
    if (statvfs(path.c_str(), &status) == 0) return status.f_bfree / 1024 * status.f_frsize;
    const int error = errno;
    LOG_ERRNO(logger, WARN, error, "statfs return (%d). Cannot detect free disk space.", -1);
    return std::nullopt;
}

// The percent sign is escaped too, so that `unescapeFileName` can tell it from an escape: "50%"
// becomes "50%25". Bytes above 0x7e fail one of the two bounds whether `char` is signed or not.
std::string escapeFileName(std::string_view name) {
    constexpr std::string_view SPECIAL = "\"*/:<>?\\|%";
    std::string escaped;
    for (const char c : name) {
        if (c >= 0x1f && c <= 0x7e && SPECIAL.find(c) == SPECIAL.npos)
            escaped += c;
        else
            escaped += '%' + bytesToHex({&c, 1});
    }
    return escaped;
}

std::string unescapeFileName(std::string_view escaped) {
    std::string name;
    for (size_t i = 0; i < escaped.size(); ++i) {
        if (escaped[i] != '%') {
            name += escaped[i];
            continue;
        }
        const std::string_view digits = escaped.substr(i + 1, 2);
        if (digits.empty() || !isHex(digits))
            throw BadDataException("Malformed escape sequence", 0);
        name += hexToBytes(digits);
        // Skips the digits, so decoded text is not decoded again: "%2541" gives "%41".
        i += digits.size();
    }
    // A NUL would cut the name short in system calls, so an escaped one is dropped.
    std::erase(name, '\0');
    return name;
}

// Resolves every link along the path, and gives an existing path without links in its absolute
// form.
std::optional<std::string> GetSymLinkPath(const std::string& path) {
    std::error_code error;
    const auto end = std::filesystem::canonical(path, error);
    return error ? std::nullopt : std::optional(end.string());
}

AutoFileDelete::~AutoFileDelete() {
    // The result is ignored, so a file that is already gone does no harm.
    if (!m_path.empty()) unlink(m_path.c_str());
}

}  // namespace zorv
