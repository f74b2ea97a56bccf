// Merging the administrator's custom krb5.conf (`quorad.krb5.conf.file.custom`) into the generated
// file.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zorv {

// Returns `text` merged with the lines of the custom file. In [libdefaults], [domain_realm] and
// [realms] the custom file only adds relations, and `text` wins a conflict. Other known sections of
// the custom file replace those of `text`.
std::string updateKrb5ConfCustom(std::string_view text, const std::vector<std::string>& custom);

}  // namespace zorv
