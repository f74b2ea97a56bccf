// Small operations on the attributes of users and groups.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "base/object/object.h"

namespace zorv {

// The characters that end a field or a line of the account files.
inline constexpr std::string_view FIELD_BREAKS{":\n\r\0", 4};

// The first value of an attribute as a decimal number; nothing when there is no value.
std::optional<int64_t> getInt64(const ADObject& object, std::string_view name);

// Returns all values of an attribute. Unlike `operator[]`, it does not create a missing attribute.
ADAttribute::Values getValues(const ADObject& object, std::string_view name);
// Returns the Unix name of a user or group, or an empty string when it has none.
std::string getUnixName(const ADObject& object);

// Gives `target` all values that `source` has for `name`, unless `target` has a value of its own.
// Returns whether `target` has a value afterwards.
bool copyAttrIfAbsent(const ADObject& target, const ADObject& source, std::string_view name);
// The same for each of `names`. Returns whether `target` has values for all of them afterwards.
bool copyAttrsIfAbsent(const ADObject& target, const ADObject& source,
                       std::span<const std::string_view> names);

void eraseAttrs(const ADObject& object, std::span<const std::string_view> names);

// Sorts the values of an attribute by their bytes and drops repeated ones.
void sortUniqueValues(const ADObject& object, std::string_view name);

// Whether `value` is among the values of an attribute.
bool hasValue(const ADObject& object, std::string_view name, std::string_view value);

// Whether the object is a person or a computer, either of which can be a Unix user.
bool isUserObject(const ADObject& object);

// Lets the cached copy of the object expire at `time`, unless it expires earlier anyway.
void expireNoLaterThan(const ADObject& object, int64_t time);

// The order and the equality of users or groups by their Unix names.
bool lessByUnixName(const ADObject& a, const ADObject& b);
bool sameUnixName(const ADObject& a, const ADObject& b);

}  // namespace zorv
