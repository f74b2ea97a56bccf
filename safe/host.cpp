/*
 * Picks the temporary directory by user id, repairing root's directories before it hands out their
 * path, and asks the kernel who is at the other end of a socket. Errors travel as -1 with errno.
 */
#include "safe/host.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <initializer_list>

namespace {

constexpr mode_t FOLDER_MODE = 0755;

// Makes `path` a directory of root's that only root can change, whatever stands there now.
int makeSafe(const char* path) {
    struct stat status;
    // `lstat` and `unlink` act on a symbolic link itself, so its target stays.
    if (lstat(path, &status) == 0 && !S_ISDIR(status.st_mode) && unlink(path) != 0) return -1;
    if (mkdir(path, FOLDER_MODE) != 0 && errno != EEXIST) return -1;

    // Owner and mode are changed through this descriptor, so they reach the directory that was
    // opened even if the name changes meanwhile.
    const int folder = open(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (folder < 0) return -1;
    int result = fstat(folder, &status);
    if (result == 0 && (status.st_uid != 0 || status.st_gid != 0)) result = fchown(folder, 0, 0);
    // Also needed for a new directory: with umask 077, `mkdir` makes 0700 out of 0755.
    if (result == 0 && (status.st_mode & 07777) != FOLDER_MODE)
        result = fchmod(folder, FOLDER_MODE);
    const int error = errno;
    close(folder);
    errno = error;
    return result;
}

int copyOut(const char* path, char* buffer, size_t size) {
    // The terminating null needs room too: "/tmp" takes 5 bytes.
    if (size <= strlen(path)) {
        errno = ERANGE;
        return -1;
    }
    strcpy(buffer, path);
    return 0;
}

}  // namespace

int GetVelmoraTempDir(uid_t user, char* buffer, size_t size) {
    errno = 0;
    if (!buffer) {
        errno = EFAULT;
        return -1;
    }
    if (user != 0) return copyOut("/tmp", buffer, size);
    // The parent comes first, since `mkdir` creates one level only.
    for (const char* folder : {"/var/velmora", "/var/velmora/tmp"})
        if (makeSafe(folder) != 0) return -1;
    return copyOut("/var/velmora/tmp", buffer, size);
}

int GetVelmoraTempDirForCurrentUser(char* buffer, size_t size) {
    return GetVelmoraTempDir(geteuid(), buffer, size);
}

int get_peer_credential(int socket, uid_t* user, gid_t* group) {
    ucred peer{};
    socklen_t length = sizeof peer;
    if (getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &length) != 0) return -1;
    *user = peer.uid;
    *group = peer.gid;
    return 0;
}
