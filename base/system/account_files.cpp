#include "base/system/account_files.h"

#include <algorithm>
#include <cstdint>

#include "base/foundation/files.h"
#include "base/foundation/text.h"

namespace zorv {
namespace {

// Whether the line refers to the accounts of another name service, as "+@admins::::::" does.
bool isCompatibilityEntry(std::string_view name) {
    return name.starts_with('+') || name.starts_with('-');
}

// The fields of the next line that has at least `needed` fields, padded or cut to `wanted` fields.
// Empty at the end of the file.
std::vector<std::string> nextFields(AccountFile& file, size_t needed, size_t wanted) {
    while (file.position < file.text.size()) {
        const size_t end = std::min(file.text.find('\n', file.position), file.text.size());
        std::string_view line(file.text.data() + file.position, end - file.position);
        file.position = end + 1;

        line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
        if (line.empty() || line.starts_with('#')) continue;
        std::vector<std::string> fields = splitChar(line, ':');
        if (fields.size() < needed && !isCompatibilityEntry(line)) continue;
        fields.resize(wanted);
        return fields;
    }
    return {};
}

// Parses a user or group id into `id`, and returns whether it is valid. Only a compatibility entry
// may leave the field empty.
bool readId(const std::string& field, std::string_view name, uint32_t& id) {
    if (field.empty()) return isCompatibilityEntry(name);
    const auto number = parseNumber<uint32_t>(field);
    if (number) id = *number;
    return number.has_value();
}

std::vector<std::string> membersOf(std::string_view list) {
    std::vector<std::string> members = tokenize(list, ",");
    for (std::string& member : members)
        member.erase(0, std::min(member.find_first_not_of(" \t"), member.size()));
    std::erase(members, "");
    return members;
}

thread_local int lookupDepth = 0;

struct LookupScope {
    LookupScope() { ++lookupDepth; }
    ~LookupScope() { --lookupDepth; }
};

template <class Entry, class Matches>
std::optional<Entry> find(const char* path, std::optional<Entry> (*next)(AccountFile&),
                          Matches matches) {
    const LookupScope inside;
    AccountFile file{readFile(path)};
    while (auto entry = next(file)) {
        if (!isCompatibilityEntry(entry->name) && matches(*entry)) return entry;
    }
    return std::nullopt;
}

}  // namespace

AccountFile openPasswdFile(const std::string& path) { return {readFile(path)}; }

AccountFile openGroupFile(const std::string& path) { return {readFile(path)}; }

std::optional<PasswdEntry> nextPasswdEntry(AccountFile& file) {
    for (;;) {
        std::vector<std::string> fields = nextFields(file, 4, 7);
        if (fields.empty()) return std::nullopt;
        PasswdEntry entry;
        if (!readId(fields[2], fields[0], entry.uid) || !readId(fields[3], fields[0], entry.gid))
            continue;
        entry.name = std::move(fields[0]);
        entry.password = std::move(fields[1]);
        entry.gecos = std::move(fields[4]);
        entry.home = std::move(fields[5]);
        entry.shell = std::move(fields[6]);
        return entry;
    }
}

std::optional<GroupEntry> nextGroupEntry(AccountFile& file) {
    for (;;) {
        std::vector<std::string> fields = nextFields(file, 3, 4);
        if (fields.empty()) return std::nullopt;
        GroupEntry entry;
        if (!readId(fields[2], fields[0], entry.gid)) continue;
        entry.name = std::move(fields[0]);
        entry.password = std::move(fields[1]);
        entry.members = membersOf(fields[3]);
        return entry;
    }
}

std::optional<PasswdEntry> localGetpwnam(std::string_view name) {
    return find(LOCAL_PASSWD_PATH, nextPasswdEntry,
                [&](const PasswdEntry& user) { return user.name == name; });
}

std::optional<GroupEntry> localGetgrnam(std::string_view name) {
    return find(LOCAL_GROUP_PATH, nextGroupEntry,
                [&](const GroupEntry& group) { return group.name == name; });
}

std::optional<PasswdEntry> getpwuidLocal(uid_t uid) {
    return find(LOCAL_PASSWD_PATH, nextPasswdEntry,
                [&](const PasswdEntry& user) { return user.uid == uid; });
}

std::optional<GroupEntry> getgrgidLocal(gid_t gid) {
    return find(LOCAL_GROUP_PATH, nextGroupEntry,
                [&](const GroupEntry& group) { return group.gid == gid; });
}

std::optional<std::string> localUserNameByUid(uid_t uid) {
    const auto found = getpwuidLocal(uid);
    return found ? std::optional(found->name) : std::nullopt;
}

std::optional<std::string> localGroupNameByGid(gid_t gid) {
    const auto found = getgrgidLocal(gid);
    return found ? std::optional(found->name) : std::nullopt;
}

bool insideLocalLookup() { return lookupDepth > 0; }

std::vector<gid_t> localGroupsOfUser(std::string_view user, gid_t primaryGroup) {
    std::vector<gid_t> groups{primaryGroup};
    AccountFile file = openGroupFile();
    while (const auto group = nextGroupEntry(file)) {
        if (isCompatibilityEntry(group->name)) continue;
        if (listContains(group->members, user, Case::exact) &&
            std::ranges::find(groups, group->gid) == groups.end())
            groups.push_back(group->gid);
    }
    return groups;
}

}  // namespace zorv
