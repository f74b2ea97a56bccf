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

// What the login records of the system have room for.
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

// A file as it was when it was opened, and how far it has been read.
struct AccountFile {
    std::string text;
    size_t position = 0;
};

constexpr const char* LOCAL_PASSWD_PATH = "/etc/passwd";
constexpr const char* LOCAL_GROUP_PATH = "/etc/group";

AccountFile openPasswdFile(const std::string& path = LOCAL_PASSWD_PATH);
AccountFile openGroupFile(const std::string& path = LOCAL_GROUP_PATH);

// The next entry, nothing at the end. Lines that are no entries are passed over; those that begin
// with "+" or "-" and stand for other sources count as entries, with 0 for a missing number.
std::optional<PasswdEntry> nextPasswdEntry(AccountFile& file);
std::optional<GroupEntry> nextGroupEntry(AccountFile& file);

// These find accounts only, never "+" and "-" entries.
std::optional<PasswdEntry> localGetpwnam(std::string_view name);
std::optional<GroupEntry> localGetgrnam(std::string_view name);
std::optional<PasswdEntry> getpwuidLocal(uid_t uid);
std::optional<GroupEntry> getgrgidLocal(gid_t gid);
std::optional<std::string> localUserNameByUid(uid_t uid);
std::optional<std::string> localGroupNameByGid(gid_t gid);

// Whether this thread is inside one of the look-ups above. Code that they reach, such as the log,
// must then not look an account up itself.
bool insideLocalLookup();

// The primary group first, then each group that lists the user.
std::vector<gid_t> localGroupsOfUser(std::string_view user, gid_t primaryGroup);

}  // namespace zorv
