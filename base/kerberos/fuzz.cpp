// The readers of what controllers send and of krb5.conf. The first byte of an input chooses one.

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <string_view>

#include "base/foundation/text.h"
#include "base/kerberos/error_status.h"
#include "base/kerberos/krb5_conf_custom.h"
#include "base/kerberos/krb5_conf_editor.h"

using namespace zorv;

namespace {

void require(bool condition) {
    if (!condition) abort();
}

// What the library can read must stay so, and be final after one round.
void editKrb5Conf(const std::string& text) {
    // Where the library breaks lines.
    constexpr size_t LONGEST_LINE = 2000;
    const auto lines = splitChar(text, '\n');
    if (text.find('\0') != text.npos ||
        std::any_of(lines.begin(), lines.end(),
                    [](const std::string& line) { return line.size() > LONGEST_LINE; }))
        return;
    Krb5ConfEditor editor("corp.test");
    editor.addServer("corp.test", "dc1.corp.test");
    editor.addExtraServer("other.test", "dc9.other.test");
    const std::string edited = editor.edit(text);
    const std::string merged = updateKrb5ConfCustom(edited, lines);
    if (isMalformedKrb5Conf(text)) return;
    require(!isMalformedKrb5Conf(edited));
    require(!isMalformedKrb5Conf(merged));
    require(editor.edit(edited) == edited);
    require(updateKrb5ConfCustom(merged, lines) == merged);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view input(reinterpret_cast<const char*>(data) + 1, size - 1);
    if (data[0] == 'k')
        editKrb5Conf(std::string(input));
    else
        extendedErrorStatus(input);
    return 0;
}
