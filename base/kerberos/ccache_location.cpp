#include "base/kerberos/ccache_location.h"

#include <sys/stat.h>

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.krb5conf");
LogCategory cacheLogger("base.kerberos.krb5cache");

}  // namespace

CCacheType configuredCCacheType() {
    const bool isKcm = Props().getProperty(PN::KRB5_CACHE_TYPE) == "KCM";
    return isKcm ? CCacheType::kcm : CCacheType::file;
}

std::string configuredCCacheDir() {
    const std::string path = Props().getProperty(PN::QUORAD_KRB5_CCACHE_DIR);
    if (path.empty()) return path;
    if (!Props().getBool(PN::QUORAD_KRB5_CCACHE_DIR_SECURE_USABLE_CHECK, false)) {
        LOG_DIAG(logger,
                 "It is configured not to do the secure and usable check for configured kerberos "
                 "ccache directory %s",
                 path.c_str());
        return path;
    }
    if (IsKrb5CCacheDirValid(path)) return path;
    LOG(logger, WARN,
        "Configured kerberos ccache directory %s does not meet security requirements. Fall back to "
        "use system default ccache directory",
        path.c_str());
    return {};
}

std::string configuredKcmSocket() {
    const std::string path = Props().getProperty(PN::KRB5_CONF_KCM_SOCKET_PATH);
    if (path.empty()) return path;
    if (!Props().getBool(PN::KRB5_CONF_KCM_SOCKET_PATH_SECURE_USABLE_CHECK, false)) {
        LOG_DIAG(logger,
                 "It is configured not to do the secure and usable check for configured kcm socket "
                 "path %s",
                 path.c_str());
        return path;
    }
    if (isKcmSocketPathValid(path)) return path;
    LOG(logger, WARN,
        "The configured kcm socket path %s is invalid, fall back to use default socket path",
        path.c_str());
    return {};
}

bool IsKrb5CCacheDirValid(const std::string& path) {
    struct stat status {};
    const char* fault = nullptr;
    // Links are not followed, since the owner of a link decides where it leads.
    if (lstat(path.c_str(), &status) != 0)
        fault = "does not exist";
    else if (status.st_uid != 0)
        fault = "is not root owned";
    else if (S_ISLNK(status.st_mode))
        fault = "is a symlink";
    else if ((status.st_mode & 0777) != 0777)
        fault = "is not world writable";
    else if (!(status.st_mode & S_ISVTX))
        fault = "does not have sticky bit set";
    else if (!S_ISDIR(status.st_mode))
        fault = "is not a real directory";
    if (!fault) return true;
    LOG(cacheLogger, DEBUG, "Invalid kerberos ccache directory: the directory %s %s", path.c_str(),
        fault);
    return false;
}

bool isKcmSocketPathValid(const std::string& path) {
    const std::string parent = path.substr(0, path.rfind('/'));
    struct stat folder {
    }, socket{};
    const char* fault = nullptr;
    if (path.ends_with('/') || lstat(parent.c_str(), &folder) != 0)
        fault = "does not exist";
    else if (folder.st_uid != 0)
        fault = "is not root owned";
    else if (!S_ISDIR(folder.st_mode))
        fault = "is not a real directory";
    else if (folder.st_mode & (S_IWGRP | S_IWOTH))
        fault = "is writable by group or others";
    if (fault) {
        LOG(logger, DEBUG, "Invalid socket path: the parent directory %s %s", parent.c_str(),
            fault);
        return false;
    }
    if (lstat(path.c_str(), &socket) != 0 || !S_ISDIR(socket.st_mode)) return true;
    LOG(logger, DEBUG, "Invalid socket path: the socket path %s is a directory", path.c_str());
    return false;
}

}  // namespace zorv
