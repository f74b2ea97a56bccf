// What Windows adds to the errors of its controllers.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace zorv {

// The status in the extra data of a Kerberos error; nothing when it is of another kind.
std::optional<int32_t> extendedErrorStatus(std::string_view data);

}  // namespace zorv
