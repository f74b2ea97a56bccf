// The readers of what directory servers send. The first byte of an input chooses one.

#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "base/foundation/exception.h"
#include "base/ldap/names.h"
#include "base/ldap/range.h"
#include "base/ldap/site_info.h"

using namespace zorv;

namespace {

// Names end up in files and logs.
void requireName(std::string_view name) {
    for (const char c : name)
        if (static_cast<uint8_t>(c) < ' ' || c == '\x7f') abort();
}

void readPingAnswer(std::string_view answer, uint32_t ntVersion) {
    const SiteInfo info = decodeNetLogon(answer, ntVersion);
    if (info.opCode != 23) return;
    for (const std::string& name : {info.forest, info.domain, info.hostName, info.nbDomain,
                                    info.nbHostName, info.siteName1, info.siteName2})
        requireName(name);
}

void readRange(std::string_view name) {
    const auto range = matchAttributeRange("member", name);
    if (range && matchAttributeRange("MEMBER", rangedAttributeName("member", *range)) != range)
        abort();
}

void readName(std::string_view dn) {
    const std::string first = firstRDN(dn);
    const std::string parent = parentDN(dn);
    if (first + "," + parent != dn) abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view input(reinterpret_cast<const char*>(data) + 1, size - 1);
    try {
        switch (data[0]) {
            case 'r':
                readRange(input);
                break;
            case 'n':
                readName(input);
                break;
            case 'i':
                readPingAnswer(input, NT_VERSION_5EX_WITH_IP);
                break;
            default:
                readPingAnswer(input, NT_VERSION_WITH_CLOSEST_SITE);
        }
    } catch (const ZORVException&) {
    }
    return 0;
}
