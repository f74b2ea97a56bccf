// The NTSTATUS that Active Directory adds to a Kerberos error reply.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace zorv {

// Returns the NTSTATUS in the e-data field of a KRB-ERROR, or nothing when the field holds other
// data.
std::optional<int32_t> extendedErrorStatus(std::string_view data);

}  // namespace zorv
