// Parses the administrator's passwd and group overrides (`nss.passwd.override`,
// `nss.group.override`), and maps an overriding name or id back to the directory object's own name.
// base/access applies the overrides.
//
// An entry is "+" or "-", a key, and the fields of a passwd or group line, separated by ":":
//
//   +jdoe:jd::5000     jdoe is shown as jd with uid 5000
//   -@temps            the members of the group temps are not shown
//   +:::::::           everybody else is shown unchanged
//
// Overrides apply only in the daemon. Every function that reads a list throws ConfFileException
// when the list's file fails its security check, since ignoring the list could let a user in.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/object/object.h"

namespace zorv {

struct OverrideEntry {
    // The fields after the key. Groups have `name`, `password`, `id` and `members`.
    enum Field : size_t { name, password, id, gid, members = gid, gecos, home, shell };

    // The first character: "-" removes the object, anything else keeps it.
    char action = 0;
    // A name, "@" and a group's name, or empty for every object.
    std::string key;
    std::vector<std::string> fields;
    // The entry as it may be logged, with its password masked.
    std::string shown;

    bool removes() const { return action == '-'; }
    bool namesGroup() const { return key.starts_with('@'); }
    // Returns a field, or an empty text when the entry is too short to have it.
    std::string_view field(Field which) const;
};

OverrideEntry parseOverrideEntry(std::string_view text);

// Parses a uid or gid field: hexadecimal after "0x", octal after "0", else decimal. Returns nothing
// unless the whole field is such a number and a valid id.
std::optional<uint32_t> parseOverrideId(std::string_view field);

// The entries of a list; never null. It is empty outside the daemon, and when the configured list
// is empty or has only the wildcard entry.
using OverrideList = std::shared_ptr<const std::vector<OverrideEntry>>;
OverrideList getPasswdOverrides();
OverrideList getGroupOverrides();

// Returns whether the passwd list or the group list has entries that change anything.
bool isOverrideActive();

// Returns the key of the entry that renames an object to `name`, or `name` when no entry does.
std::string OverrideAlias(const std::vector<OverrideEntry>& list, std::string_view name);
// Returns the key of the entry that gives an object this uid or gid, or an empty string.
std::string OverrideAlias(const std::vector<OverrideEntry>& list, uint32_t id);

inline std::string OverrideUserAlias(auto key) { return OverrideAlias(*getPasswdOverrides(), key); }
inline std::string OverrideGroupAlias(auto key) { return OverrideAlias(*getGroupOverrides(), key); }

// Returns the Unix name that the object had before an override renamed it.
std::string originalUnixName(const ADObject& object);

// Returns whether `name` is the original Unix name or a directory name of the user or group.
bool NssOverridingNameMatchesObj(std::string_view name, const ADObject& object);

}  // namespace zorv
