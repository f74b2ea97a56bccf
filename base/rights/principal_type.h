// The letters that give the kind of principal of an assignment, in its record and in the cache.
#pragma once

#include <string_view>

namespace zorv::sam::PrincipalType {

// A directory user, by its principal key.
inline constexpr std::string_view USER = "u";
// A directory group, by its SID as text.
inline constexpr std::string_view GROUP = "g";
inline constexpr std::string_view EVERY_USER = "a";
// A local user, by its name or by ID_MARK and its uid.
inline constexpr std::string_view LOCAL_USER = "#";
// A local group, by its name.
inline constexpr std::string_view LOCAL_GROUP = "%";
inline constexpr std::string_view EVERY_LOCAL_USER = "x";

// The prefix that tells a uid or gid from a name.
inline constexpr char ID_MARK = '#';

}  // namespace zorv::sam::PrincipalType
