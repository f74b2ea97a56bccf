// An administrator's own krb5.conf, merged into the one that we write.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zorv {

// Returns `text` with what the lines of the custom file add to it. What both have stays as it is in
// `text`, except for sections that aren't ours: those are the custom file's.
std::string updateKrb5ConfCustom(std::string_view text, const std::vector<std::string>& custom);

}  // namespace zorv
