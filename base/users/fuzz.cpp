// The reader of override entries.

#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "base/users/override_list.h"

using namespace zorv;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const OverrideEntry entry = parseOverrideEntry({reinterpret_cast<const char*>(data), size});
    // What is shown reads as the same entry, but for the password.
    const OverrideEntry shown = parseOverrideEntry(entry.shown);
    if (shown.key != entry.key || shown.fields.size() != entry.fields.size()) abort();

    // No text becomes root's id by a mistake.
    const std::string_view id = entry.field(OverrideEntry::id);
    if (parseOverrideId(id) == 0U && id.find_first_of("123456789") != id.npos) abort();
    return 0;
}
