// The readers of text that comes from the directory, from files and from users. The first byte of
// an input chooses one.

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <iterator>
#include <string_view>

#include "base/foundation/dn.h"
#include "base/foundation/encoding.h"
#include "base/foundation/exception.h"
#include "base/foundation/guid.h"
#include "base/foundation/properties.h"
#include "base/foundation/property_syntax.h"
#include "base/foundation/sid.h"

using namespace zorv;

namespace {

void require(bool condition) {
    if (!condition) abort();
}

void readSID(std::string_view text) {
    const SID sid(text);
    if (sid.empty()) return;
    require(SID(sid.toDN()) == sid);
    require(SID(sid.toEscapedString()) == sid);
    sid.isWellKnown();
    sid.domainSID();
}

void readGuid(std::string_view text) {
    const Guid guid = Guid::fromString(text);
    require(Guid::fromString(guid.toRealMSString()) == guid);
    require(Guid(guid.toDN()) == guid);
    Guid{text};
}

void readDN(std::string_view text) {
    DN::parent(text);
    DN::cnFromDn(text);
    DN::domainFromDN(text);
    DN::canonicalFromDN(text);
}

void readEscapes(std::string_view text) {
    require(DN::unescapeDNString(DN::escapeDNString(text)) == text);
    require(DN::unescapeCanonicalString(DN::escapeCanonicalString(text)) == text);
    require(DN::unescapeLDAPString(DN::escapeLDAPString(text)) == text);
    require(DN::unescapeLDAPString(DN::escapeLDAPFilter(text)) == text);
    DN::unescapeDNString(text);
}

void readUtf8(std::string_view text) { require(utf16ToUtf8(utf8ToUtf16(text)) == text); }

void readUtf16(std::string_view bytes) {
    require(utf8ToUtf16Buffer(utf16BufferToUtf8(bytes)) == bytes);
}

void readProperties(std::string_view text) {
    // Entries may refer to earlier ones, and so grow beyond all memory.
    if (std::ranges::count(text, '$') > 10) return;
    for (const References references : {References::expand, References::mark}) {
        Properties properties;
        properties.loadText(text, references);
        for (const auto& [key, value] : properties.getMap("")) {
            const std::string line = escapeKey(key) + ": " + escapeValue(value);
            const auto property = getPropertyFromLine(line);
            require(property && property->key == key && plainValue(property->value) == value);
            unmarkReferences(value);
            splitValueList(value);
        }
    }
}

constexpr void (*READERS[])(std::string_view) = {readSID,  readGuid,  readDN,        readEscapes,
                                                 readUtf8, readUtf16, readProperties};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    try {
        READERS[data[0] % std::size(READERS)]({reinterpret_cast<const char*>(data + 1), size - 1});
    } catch (const ZORVException&) {
        // Refusing an input is an answer.
    }
    return 0;
}
