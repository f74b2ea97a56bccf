#include "base/kerberos/ccache_file.h"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/stat.h>

#include <filesystem>

#include "base/foundation/exception.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/text.h"
#include "base/kerberos/ccache_location.h"
#include "base/kerberos/memory_file.h"
#include "safe/secure_open.h"

namespace zorv {

namespace {

// Limits the memory that a user can make us spend on the copy of a cache.
constexpr size_t MAXIMUM_SIZE = 16 << 20;

// A new temporary directory that only its creator can enter. It is used by descriptor, so renaming
// it doesn't redirect our writes.
class PrivateFolder final {
public:
    explicit PrivateFolder(std::string pattern) : PrivateFolder(mkdtemp(pattern.data())) {
        m_folder = Descriptor(open(m_path.c_str(), O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        struct stat status;
        if (m_folder < 0 || fstat(m_folder, &status) != 0) fail(errno);
        if (status.st_uid != geteuid() || (status.st_mode & 077)) fail(EPERM);
    }
    PrivateFolder(const PrivateFolder&) = delete;
    PrivateFolder& operator=(const PrivateFolder&) = delete;
    ~PrivateFolder() {
        unlinkat(m_folder, FILE_NAME, 0);
        rmdir(m_path.c_str());
    }

    operator int() const { return m_folder; }
    std::string file() const { return pathOfDescriptor(m_folder) + "/" + FILE_NAME; }

    static constexpr const char* FILE_NAME = "ccache";

private:
    explicit PrivateFolder(const char* made) {
        if (!made) fail(errno);
        m_path = made;
    }
    [[noreturn]] static void fail(int error) { throwSystemError("failed to get temp file", error); }

    std::string m_path;
    Descriptor m_folder;
};

[[noreturn]] void refuse(const std::string& what) {
    throw BaseException("client doesn't own " + what, result::PERMISSION_ERROR);
}

// The directory and name of a user's cache. The constructor checks that root would change only what
// the user could change too, since the path may come from the user and lead through links.
class UsersPlace final {
public:
    UsersPlace(const std::filesystem::path& path, uid_t user) : name(path.filename()) {
        const std::string parent = path.has_parent_path() ? path.parent_path() : ".";
        folder = Descriptor(open(parent.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        struct stat status;
        if (folder < 0 || fstat(folder, &status) != 0) throwSystemError("Cannot open " + parent);
        if (geteuid() != 0 || status.st_uid == user) return;

        const bool isForCaches = parent == getKrb5CCacheDir();
        if (!isForCaches && !(status.st_mode & S_IWOTH)) refuse(parent);
        // Another user must not be able to keep this user from having tickets by taking the name
        // first.
        if (isForCaches && isReservedFor(user)) return;
        if (fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
            mustBeNew = true;
        else if (status.st_uid != user)
            refuse(path);
    }

    const std::string name;
    Descriptor folder;
    // There was no file, so one that appears meanwhile is somebody else's.
    bool mustBeNew = false;

private:
    bool isReservedFor(uid_t user) const {
        return name == VS("krb5cc_%u", user) || name.starts_with(VS("krb5cc_vxq%u_", user));
    }
};

Descriptor openCCacheFile(const std::string& path, struct stat& status) {
    // For other users than root a link is harmless: it leads only to files that they may read
    // anyway.
    const int relaxed = ALLOW_ANY_OWNER | (geteuid() == 0 ? 0 : ALLOW_SYMBOLIC_LINK);
    int refused;
    Descriptor file(SecureOpen(path.c_str(), O_RDONLY, 0, relaxed, &refused));
    if (file < 0) throw BaseException(fileSecurityMessage(path, refused), result::PERMISSION_ERROR);
    if (fstat(file, &status) != 0) throwSystemError("stat ccache " + path);
    return file;
}

Descriptor copyOf(const Descriptor& file, const std::string& path) {
    Descriptor copy = makeMemoryFile("ccache");
    if (const int error = copyContent(file, copy, MAXIMUM_SIZE))
        throwSystemError("Cannot read " + path, error);
    return copy;
}

}  // namespace

std::string getKrb5CCacheDir() {
    std::string folder = configuredCCacheDir();
    while (folder.size() > 1 && folder.ends_with('/')) folder.pop_back();
    return folder.empty() ? "/tmp" : folder;
}

Descriptor copyCCacheFile(const std::string& path, std::optional<uid_t> owner) {
    struct stat status;
    const Descriptor file = openCCacheFile(path, status);
    if (owner && status.st_uid != *owner) refuse("cache");
    return copyOf(file, path);
}

Descriptor holdCCacheFile(const std::string& path) {
    struct stat status;
    Descriptor file = openCCacheFile(path, status);
    const bool isPrivate = status.st_uid == geteuid() && !(status.st_mode & (S_IRWXG | S_IRWXO));
    return isPrivate ? std::move(file) : copyOf(file, path);
}

void removeCCacheFile(const std::string& path, uid_t user) {
    if (struct stat status; lstat(path.c_str(), &status) != 0 && errno == ENOENT) return;
    const UsersPlace place(path, user);
    if (!place.mustBeNew && unlinkat(place.folder, place.name.c_str(), 0) != 0 && errno != ENOENT)
        throwSystemError("Cannot remove " + path);
}

void replaceCCacheFile(const std::string& path, uid_t user, gid_t group,
                       const std::function<void(const std::string& path)>& write) {
    const UsersPlace place(path, user);
    const PrivateFolder workplace(
        VS("%s/%s.velmora.XXXXXX", pathOfDescriptor(place.folder).c_str(), place.name.c_str()));
    write(workplace.file());

    const Descriptor file(open(workplace.file().c_str(), O_RDONLY | O_CLOEXEC));
    if (file < 0 || fchown(file, user, group) != 0) {
        const int error = errno;
        throw SystemException(
            VS("Problem setting the ownership of %s: error = %d, error message = %s", path.c_str(),
               error, safeStrerror(error).c_str()),
            error);
    }
    // A hard link, unlike a rename, replaces nothing.
    const char* const made = PrivateFolder::FILE_NAME;
    if (fsync(file) != 0 ||
        (place.mustBeNew ? linkat(workplace, made, place.folder, place.name.c_str(), 0)
                         : renameat(workplace, made, place.folder, place.name.c_str())) != 0)
        throwSystemError(VS("rename %s to %s", workplace.file().c_str(), path.c_str()));
}

}  // namespace zorv
