// The administrator's passwd and group overrides (`nss.passwd.override`, `nss.group.override`): how
// entries are read, and how an overriding name or number leads back to the directory's object.
// `access` applies them.
//
// An entry is "+" or "-", a key, and the fields of a passwd or group line, all parted by ":":
//
//   +jdoe:jd::5000     jdoe is shown as jd with uid 5000
//   -@temps            the members of the group temps are not shown
//   +:::::::           everybody else is shown unchanged
//
// Overrides hold in the daemon only. All functions that read a list throw ConfFileException while
// its file is refused, since the list may be one that keeps somebody out.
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
    // The entry for the log, without its password.
    std::string shown;

    bool removes() const { return action == '-'; }
    bool namesGroup() const { return key.starts_with('@'); }
    // Empty when the entry doesn't have the field.
    std::string_view field(Field which) const;
};

OverrideEntry parseOverrideEntry(std::string_view text);

// Reads a uid or gid field: hexadecimal after "0x", octal after "0", else decimal. Nothing unless
// the whole field is such a number and a valid id.
std::optional<uint32_t> parseOverrideId(std::string_view field);

// Never null. Empty when the list changes nothing: outside the daemon, and when the configuration
// has no entry or just the one that keeps everybody.
using OverrideList = std::shared_ptr<const std::vector<OverrideEntry>>;
OverrideList getPasswdOverrides();
OverrideList getGroupOverrides();

// Whether one of the two lists changes anything.
bool isOverrideActive();

// The key of the entry that gives an object this name; the name itself when no entry does.
std::string OverrideAlias(const std::vector<OverrideEntry>& list, std::string_view name);
// The key of the entry that gives an object this uid or gid; empty when no entry does.
std::string OverrideAlias(const std::vector<OverrideEntry>& list, uint32_t id);

inline std::string OverrideUserAlias(auto key) { return OverrideAlias(*getPasswdOverrides(), key); }
inline std::string OverrideGroupAlias(auto key) { return OverrideAlias(*getGroupOverrides(), key); }

// The Unix name that the object had before any override.
std::string originalUnixName(const ADObject& object);

// Whether `name` is the original Unix name of a user or group, or one of its directory names.
bool NssOverridingNameMatchesObj(std::string_view name, const ADObject& object);

}  // namespace zorv
