// The host's own accounts: passwd and group files, read without the name-service switch.
//
// Everything here throws SystemException when the file can't be read.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zorv {

// The longest user name that fits into the system's login records (utmp).
constexpr size_t maxUserNameLength() { return 32; }

struct PasswdEntry {
    std::string name;
    std::string password;
    uid_t uid = 0;
    gid_t gid = 0;
    std::string gecos;
    std::string home;
    std::string shell;
};

struct GroupEntry {
    std::string name;
    std::string password;
    gid_t gid = 0;
    std::vector<std::string> members;
};

// The content that a file had when it was opened, and the position of the next line to read.
struct AccountFile {
    std::string text;
    size_t position = 0;
};

constexpr const char* LOCAL_PASSWD_PATH = "/etc/passwd";
constexpr const char* LOCAL_GROUP_PATH = "/etc/group";

AccountFile openPasswdFile(const std::string& path = LOCAL_PASSWD_PATH);
AccountFile openGroupFile(const std::string& path = LOCAL_GROUP_PATH);

// Return the next entry, or nothing at the end of the file. Comments and malformed lines are
// skipped. Compatibility lines, which begin with "+" or "-" and refer to another name service, are
// returned as entries, with 0 for a missing id.
std::optional<PasswdEntry> nextPasswdEntry(AccountFile& file);
std::optional<GroupEntry> nextGroupEntry(AccountFile& file);

// Look up an account in /etc/passwd or /etc/group; nothing when there is no such account.
// Compatibility lines never match.
std::optional<PasswdEntry> localGetpwnam(std::string_view name);
std::optional<GroupEntry> localGetgrnam(std::string_view name);
std::optional<PasswdEntry> getpwuidLocal(uid_t uid);
std::optional<GroupEntry> getgrgidLocal(gid_t gid);
std::optional<std::string> localUserNameByUid(uid_t uid);
std::optional<std::string> localGroupNameByGid(gid_t gid);

// Whether the calling thread is inside one of the look-ups above. Code that a look-up calls, such
// as the log, must then not look up an account itself.
bool insideLocalLookup();

// The ids of a user's groups, without duplicates: `primaryGroup` first, then each group in
// /etc/group that lists the user.
std::vector<gid_t> localGroupsOfUser(std::string_view user, gid_t primaryGroup);

}  // namespace zorv
