#include "preflint/visible_text.h"

#include <algorithm>

#include "base/foundation/encoding.h"
#include "base/foundation/exception.h"
#include "base/foundation/text.h"

namespace preflint {
namespace {

// The length of the character that the text begins with; 0 when it can't be shown.
size_t visibleCharacter(std::string_view text) {
    const auto lead = static_cast<unsigned char>(text[0]);
    if (lead < 0x80) return (lead >= ' ' && lead != 0x7f) || lead == '\n' || lead == '\t';
    const size_t length = lead < 0xe0 ? 2 : lead < 0xf0 ? 3 : 4;
    try {
        const char16_t unit = zorv::utf8ToUtf16(text.substr(0, length))[0];
        // Some terminals obey the C1 controls below U+00A0, and XML forbids U+FFFE and U+FFFF.
        const bool isControl = unit < 0xa0 || unit >= 0xfffe;
        return isControl ? 0 : length;
    } catch (const zorv::BadDataException&) {
        return 0;
    }
}

}  // namespace

std::string visibleText(std::string_view text) {
    std::string visible;
    while (!text.empty()) {
        const size_t length = visibleCharacter(text);
        if (length > 0)
            visible += text.substr(0, length);
        else
            visible += zorv::VS("\\%02x", static_cast<unsigned char>(text[0]));
        text.remove_prefix(std::max<size_t>(length, 1));
    }
    return visible;
}

}  // namespace preflint
