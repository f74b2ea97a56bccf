#include "base/foundation/path.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <filesystem>
#include <optional>

#include "base/foundation/exception.h"
#include "base/foundation/selinux.h"
#include "base/foundation/text.h"
#include "safe/descriptor.h"

namespace zorv {

namespace {

constexpr std::string_view SEPARATORS = "/\\";

// A system call on the path failed.
[[noreturn]] void fail(std::string message, int code = -1, int error = errno) {
    throw IOException(message + ": " + safeStrerror(error), code);
}

std::string textOf(const Path& path) {
    if (path.empty()) throw BadDataException("Empty path", 0);
    return path.toString();
}

struct Owner {
    uid_t user;
    gid_t group;
};

void makeDirectories(const Path& path, mode_t mode, std::optional<Owner> owner) {
    constexpr int FOLDER = O_RDONLY | O_DIRECTORY | O_CLOEXEC;
    std::vector<std::string> names;
    Path existing = path;
    do {
        if (existing.empty()) throw BadDataException("Empty path", 0);
        names.push_back(existing.name());
        existing = existing.parent();
    } while (!Path::exists(existing));

    const auto check = [&](bool done) {
        if (!done) fail("Cannot create directory " + path.toString());
    };
    // From here on by descriptor, so that no other user can put a link in the way.
    std::vector<Descriptor> made;
    made.emplace_back(open(existing.toString().c_str(), FOLDER));
    check(made.back() >= 0);
    for (auto name = names.rbegin(); name != names.rend(); ++name) {
        check(mkdirat(made.back(), name->c_str(), 0700) == 0);
        made.emplace_back(openat(made.back(), name->c_str(), FOLDER | O_NOFOLLOW));
        check(made.back() >= 0);
        check(fchmod(made.back(), mode) == 0);
        existing.append(*name);
        RestoreFileSELinuxLabel(existing.toString());
    }
    if (!owner) return;
    for (; made.size() > 1; made.pop_back())
        check(fchown(made.back(), owner->user, owner->group) == 0);
}

}  // namespace

Path::Path(std::string_view text) : m_absolute(text.starts_with('/')) {
    const size_t leaf = text.find_last_of(SEPARATORS) + 1;
    m_components = tokenize(text.substr(0, leaf), SEPARATORS);
    m_leaf = text.substr(leaf);
}

Path::Path(Path base, const Path& relative) : Path(std::move(base)) { append(relative); }

void Path::append(const Path& relative) {
    if (relative.m_absolute) throw BadDataException("Attempt to append root path", 0);
    if (!m_leaf.empty()) m_components.push_back(std::move(m_leaf));
    m_components.insert(m_components.end(), relative.m_components.begin(),
                        relative.m_components.end());
    m_leaf = relative.m_leaf;
}

std::string Path::toString(char separator, bool keepBlanks) const {
    std::string text = joinStrings(m_components, std::string(1, separator));
    if (!m_leaf.empty() && !text.empty()) text += separator;
    text += m_leaf;
    if (!keepBlanks) std::ranges::replace(text, ' ', '_');
    return m_absolute ? "/" + text : text;
}

Path Path::parent() const {
    Path result = *this;
    if (result.m_leaf.empty() && !result.m_components.empty()) result.m_components.pop_back();
    result.m_leaf.clear();
    return result;
}

std::string Path::name() const {
    return m_leaf.empty() && !m_components.empty() ? m_components.back() : m_leaf;
}

bool Path::exists(const Path& path) {
    struct stat status;
    return !path.empty() && stat(path.toString().c_str(), &status) == 0;
}

bool Path::isDirectory(const Path& path) {
    const std::string text = textOf(path);
    struct stat status;
    if (stat(text.c_str(), &status) != 0)
        throw NotFoundException("Cannot stat " + text + ": " + safeStrerror(errno));
    return S_ISDIR(status.st_mode);
}

void Path::changeOwner(const Path& path, uid_t user, gid_t group) {
    const std::string text = path.toString();
    if (chown(text.c_str(), user, group) != 0)
        fail(VS("can't change owner of %s to %u/%u", text.c_str(), user, group), 0);
}

void Path::changeMode(const Path& path, mode_t mode) {
    const std::string text = path.toString();
    if (chmod(text.c_str(), mode) != 0)
        fail(VS("can't change permissions of %s to %x", text.c_str(), mode), 0);
}

void Path::changeDirectory(const Path& path) {
    const std::string text = path.toString();
    const auto enter = [&](const std::string& step) {
        if (chdir(step.c_str()) != 0) fail("can't change current dir to " + text, errno);
    };
    if (text.size() < PATH_MAX) return enter(text);
    if (path.m_absolute) enter("/");
    for (const auto& component : path.m_components) enter(component);
    if (!path.m_leaf.empty()) enter(path.m_leaf);
}

void Path::rename(const Path& from, const Path& to) {
    const std::string before = textOf(from);
    const std::string after = textOf(to);
    if (::rename(before.c_str(), after.c_str()) != 0)
        fail("Cannot rename " + before + " to " + after);
}

void Path::createDirectories(const Path& path, mode_t mode) {
    makeDirectories(path, mode, std::nullopt);
}

void Path::createOwnedDirectories(const Path& path, uid_t user, gid_t group, mode_t mode) {
    makeDirectories(path, mode, Owner{user, group});
}

void Path::remove(const Path& path, bool recursive) {
    const std::string text = textOf(path);
    struct stat status;
    const bool isFolder = lstat(text.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
    std::error_code error;
    if (recursive)
        std::filesystem::remove_all(text, error);
    else
        std::filesystem::remove(text, error);
    if (error)
        fail((isFolder ? "Cannot remove directory " : "Cannot remove file ") + text, -1,
             error.value());
}

}  // namespace zorv
