#include "safe/replace_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

namespace {

constexpr const char* LABEL_ATTRIBUTE = "security.selinux";

std::string labelOf(const std::string& path) {
    char label[4096];
    const ssize_t length = getxattr(path.c_str(), LABEL_ATTRIBUTE, label, sizeof label);
    return length > 0 ? std::string(label, length) : std::string();
}

// A failure is ignored: restorecon can repair a wrong label, but a refused write loses the data.
void setLabel(int descriptor, const std::string& label) {
    if (!label.empty()) (void)fsetxattr(descriptor, LABEL_ATTRIBUTE, label.data(), label.size(), 0);
}

std::string folderOf(const std::string& path) {
    const size_t slash = path.rfind('/');
    if (slash == std::string::npos) return ".";
    return slash == 0 ? "/" : path.substr(0, slash);
}

// Syncs the directory of `path`, so that a rename survives a crash. Where the directory can't be
// read or its file system can't sync it, the kernel writes it in its own time.
int syncFolder(const std::string& path) {
    const int folder = open(folderOf(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0) return errno == EACCES ? 0 : errno;
    const int error = fsync(folder) == 0 || errno == EINVAL ? 0 : errno;
    close(folder);
    return error;
}

}  // namespace

FileReplacement::Attributes FileReplacement::attributesOf(const std::string& path,
                                                          const Attributes& otherwise) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return otherwise;
    return {static_cast<mode_t>(status.st_mode & 07777), status.st_uid, status.st_gid,
            labelOf(path)};
}

FileReplacement::~FileReplacement() { discard(); }

void FileReplacement::discard() {
    if (m_descriptor < 0) return;
    close(m_descriptor);
    m_descriptor = -1;
    unlink(m_temporary.c_str());
}

int FileReplacement::open(const std::string& path, const Attributes& attributes,
                          std::string_view mark) {
    discard();
    m_path = path;
    m_temporary = path + std::string(mark) + ".XXXXXX";
    m_descriptor = mkostemp(m_temporary.data(), O_CLOEXEC);
    if (m_descriptor < 0) return errno;

    const bool owned =
        attributes.owner != static_cast<uid_t>(-1) || attributes.group != static_cast<gid_t>(-1);
    int error = 0;
    // The mode comes last, since a change of owner clears the set-user-id bits.
    if (owned && fchown(m_descriptor, attributes.owner, attributes.group) != 0) error = errno;
    if (!error && fchmod(m_descriptor, attributes.mode) != 0) error = errno;
    if (error) {
        discard();
        return error;
    }
    setLabel(m_descriptor, attributes.label.empty() ? labelOf(path) : attributes.label);
    return 0;
}

int FileReplacement::write(std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t written = ::write(m_descriptor, bytes.data(), bytes.size());
        if (written < 0) {
            if (errno == EINTR) continue;
            return errno;
        }
        bytes.remove_prefix(written);
    }
    return 0;
}

int FileReplacement::commit(bool overwrite) {
    if (fsync(m_descriptor) != 0) return errno;
    if (renameat2(AT_FDCWD, m_temporary.c_str(), AT_FDCWD, m_path.c_str(),
                  overwrite ? 0 : RENAME_NOREPLACE) != 0)
        return errno;
    // The content is safe by now, so a failing close can lose nothing.
    close(m_descriptor);
    m_descriptor = -1;
    return syncFolder(m_path);
}

int replaceFile(const std::string& path, std::string_view bytes,
                const FileReplacement::Attributes& attributes) {
    FileReplacement replacement;
    int error = replacement.open(path, attributes);
    if (!error) error = replacement.write(bytes);
    if (!error) error = replacement.commit();
    return error;
}

int removeFile(const std::string& path) {
    if (unlink(path.c_str()) != 0) return errno == ENOENT ? 0 : errno;
    return syncFolder(path);
}
