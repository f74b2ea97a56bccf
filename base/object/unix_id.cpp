#include "base/object/unix_id.h"

#include <charconv>

namespace zorv {

std::optional<uint32_t> parseUnixId(std::string_view text) {
    while (text.starts_with(' ')) text.remove_prefix(1);
    while (text.ends_with(' ')) text.remove_suffix(1);
    int64_t number = 0;
    const char* const end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, number);
    if (error != std::errc() || stop != end) return std::nullopt;
    if (number < INT32_MIN || number == -1 || number >= UINT32_MAX) return std::nullopt;
    return static_cast<uint32_t>(number);
}

std::optional<uint32_t> getUnixId(const ADObject& object, std::string_view attribute) {
    return parseUnixId(object.getString(attribute));
}

}  // namespace zorv
