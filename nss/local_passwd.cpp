#include "nss/local_passwd.h"

#include <algorithm>
#include <cerrno>

#include "client/config_file.h"
#include "safe/secure_open.h"

namespace {

template <class IsWanted>
std::optional<UserProfile> findUser(int& error, IsWanted isWanted) {
    std::string content;
    const int result = readFile("/etc/passwd", ALLOW_ANY, content);
    error = result == SECURE_OPEN_OK || result == SECURE_OPEN_MISSING ? ENOENT : EIO;
    if (result != SECURE_OPEN_OK) return std::nullopt;
    for (std::string_view rest = content; !rest.empty();)
        if (auto user = getnext(takeUntil(rest, '\n')); user && isWanted(*user)) return user;
    return std::nullopt;
}

}  // namespace

std::optional<UserProfile> getnext(std::string_view line) {
    line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
    if (line.find_first_of("#+-") == 0 || std::ranges::count(line, ':') != 6) return std::nullopt;
    std::string_view fields[7];
    for (std::string_view& field : fields) field = takeUntil(line, ':');
    const auto uid = parseId(fields[2]), gid = parseId(fields[3]);
    if (!uid || !gid) return std::nullopt;
    UserProfile user;
    user.name = fields[0];
    user.password.assign(fields[1]);
    user.uid = *uid;
    user.gid = *gid;
    user.gecos = fields[4];
    user.homeDirectory = fields[5];
    user.shell = fields[6];
    user.isLocal = true;
    return user;
}

std::optional<UserProfile> CallFrmFileGetpwnam_r(std::string_view name, int& error) {
    return findUser(error, [&](const UserProfile& user) { return user.name == name; });
}

std::optional<UserProfile> CallFrmFileGetpwuid_r(uid_t uid, int& error) {
    return findUser(error, [&](const UserProfile& user) { return user.uid == uid; });
}
