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

// Returns the first value of an attribute as a number, or nothing when it has no value.
std::optional<int64_t> getInt64(const ADObject& object, std::string_view name);

// Returns all values of an attribute. Unlike `operator[]`, it does not create a missing attribute.
ADAttribute::Values getValues(const ADObject& object, std::string_view name);
// Returns the Unix name of a user or group, or an empty string when it has none.
std::string getUnixName(const ADObject& object);

// Copies the attribute `name` from `source` to `target`, unless `target` already has a value for
// it. Returns whether `target` has a value afterwards.
bool copyAttrIfAbsent(const ADObject& target, const ADObject& source, std::string_view name);
// Calls `copyAttrIfAbsent` for each of `names`. Returns whether `target` then has all of them.
bool copyAttrsIfAbsent(const ADObject& target, const ADObject& source,
                       std::span<const std::string_view> names);

void eraseAttrs(const ADObject& object, std::span<const std::string_view> names);

// Sorts the values of an attribute by their bytes and drops repeated ones.
void sortUniqueValues(const ADObject& object, std::string_view name);

// Returns whether the attribute has exactly this value among its values.
bool hasValue(const ADObject& object, std::string_view name, std::string_view value);

// Returns whether the object is a person or a computer. Both can be Unix users.
bool isUserObject(const ADObject& object);

// Sets the object's expiry time in the cache to `time`, unless it already has an earlier one.
void expireNoLaterThan(const ADObject& object, int64_t time);

// Compare users or groups by their Unix names, byte by byte.
bool lessByUnixName(const ADObject& a, const ADObject& b);
bool sameUnixName(const ADObject& a, const ADObject& b);

}  // namespace zorv
