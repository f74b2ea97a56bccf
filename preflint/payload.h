// The texts of the scripts in `scripts/`, which the build embeds in the program.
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
