/*
 * Looks up the text of a status code by binary search in a table that is checked at compile time
 * to be sorted.
 */
#include "base/system/windows_errors.h"

#include <algorithm>
#include <iterator>

namespace zorv {
namespace {

struct ErrorText {
    uint32_t code;
    const char* text;
};

constexpr ErrorText TEXTS[] = {
#include "base/system/windows_errors.inc"
};

static_assert(std::ranges::is_sorted(TEXTS, {}, &ErrorText::code));

}  // namespace

const char* winErrorToString(int32_t code) {
    // The table is sorted as unsigned: 0x80070005 comes in negative and must sort above 1722.
    const uint32_t wanted = static_cast<uint32_t>(code);
    const ErrorText* found = std::ranges::lower_bound(TEXTS, wanted, {}, &ErrorText::code);
    return found != std::end(TEXTS) && found->code == wanted ? found->text : "Unknown error";
}

}  // namespace zorv
