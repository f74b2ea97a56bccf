// The scripts in `scripts/`, as the build has put them into the program.
#pragma once

#include <span>
#include <string_view>

namespace preflint {

struct PayloadFile {
    const char* name;
    std::string_view text;
};

extern const std::span<const PayloadFile> PAYLOAD_FILES;

}  // namespace preflint
