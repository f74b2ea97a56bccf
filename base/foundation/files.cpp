#include "base/foundation/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "base/foundation/exception.h"
#include "base/foundation/selinux.h"
#include "safe/descriptor.h"
#include "safe/read_file.h"
#include "safe/replace_file.h"
#include "safe/secure_open.h"

namespace zorv {

namespace {

std::string contentOf(const Descriptor& file, const std::string& path) {
    std::string content;
    if (const int error = readAll(file, &content)) throwSystemError("Cannot read " + path, error);
    return content;
}

}  // namespace

std::string readFile(const std::string& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (file < 0) throwSystemError("Cannot open " + path);
    return contentOf(file, path);
}

std::string readSecureFile(const std::string& path) {
    int refused;
    const Descriptor file(SecureOpenForReading(path.c_str(), &refused));
    if (file < 0) throw FileSecurityException(path, refused);
    return contentOf(file, path);
}

void writeFile(const std::string& path, std::string_view content, std::optional<mode_t> mode) {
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
    RestoreFileSELinuxLabel(to);
}

std::optional<std::string> GetSymLinkPath(const std::string& path) {
    std::error_code error;
    const auto end = std::filesystem::canonical(path, error);
    return error ? std::nullopt : std::optional(end.string());
}

AutoFileDelete::~AutoFileDelete() {
    if (!m_path.empty()) unlink(m_path.c_str());
}

}  // namespace zorv
