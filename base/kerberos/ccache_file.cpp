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

// No user needs that many tickets, and the copy takes memory.
constexpr size_t MAXIMUM_SIZE = 16 << 20;

// A new folder that only its maker can enter. What is made there stays what it is, whatever others
// do with the folder's name.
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

// Makes sure that root puts a user's file only where the user could: the name may have come from
// there, and folders can be links.
Descriptor openFolder(const std::string& path, uid_t user) {
    Descriptor folder(open(path.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    struct stat status;
    if (folder < 0 || fstat(folder, &status) != 0) throwSystemError("Cannot open " + path);
    const bool isOpenToUser = status.st_uid == user || (status.st_mode & S_IWOTH);
    if (geteuid() == 0 && !isOpenToUser && path != getKrb5CCacheDir())
        throw BaseException("client doesn't own " + path, result::PERMISSION_ERROR);
    return folder;
}

}  // namespace

std::string getKrb5CCacheDir() {
    std::string folder = configuredCCacheDir();
    while (folder.size() > 1 && folder.ends_with('/')) folder.pop_back();
    return folder.empty() ? "/tmp" : folder;
}

Descriptor copyCCacheFile(const std::string& path, uid_t owner) {
    int refused;
    const Descriptor file(SecureOpen(path.c_str(), O_RDONLY, 0, ALLOW_ANY_OWNER, &refused));
    if (file < 0) throw BaseException(fileSecurityMessage(path, refused), result::PERMISSION_ERROR);
    struct stat status;
    if (fstat(file, &status) != 0) throwSystemError("stat ccache " + path);
    if (status.st_uid != owner)
        throw BaseException("client doesn't own cache", result::PERMISSION_ERROR);
    Descriptor copy = makeMemoryFile("ccache");
    if (const int error = copyContent(file, copy, MAXIMUM_SIZE))
        throwSystemError("Cannot read " + path, error);
    return copy;
}

void replaceCCacheFile(const std::string& path, uid_t user, gid_t group,
                       const std::function<void(const std::string& path)>& write) {
    const std::filesystem::path target(path);
    const std::string name = target.filename();
    const Descriptor folder = openFolder(target.parent_path(), user);
    const PrivateFolder workplace(
        VS("%s/%s.velmora.XXXXXX", pathOfDescriptor(folder).c_str(), name.c_str()));
    write(workplace.file());

    const Descriptor file(open(workplace.file().c_str(), O_RDONLY | O_CLOEXEC));
    if (file < 0 || fchown(file, user, group) != 0) {
        const int error = errno;
        throw SystemException(
            VS("Problem setting the ownership of %s: error = %d, error message = %s", path.c_str(),
               error, safeStrerror(error).c_str()),
            error);
    }
    if (fsync(file) != 0 ||
        renameat(workplace, PrivateFolder::FILE_NAME, folder, name.c_str()) != 0)
        throwSystemError(VS("rename %s to %s", workplace.file().c_str(), path.c_str()));
}

}  // namespace zorv
