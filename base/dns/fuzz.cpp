// The readers of what DNS servers send. The first byte of an input chooses one.

#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "base/dns/message.h"
#include "base/foundation/exception.h"

using namespace zorv;

namespace {

// A name goes into files and logs, where no blank or line end may come from outside.
void requireName(std::string_view name) {
    for (const char c : name)
        if (static_cast<uint8_t>(c) <= ' ' || c == '\x7f') abort();
}

void readName(std::string_view message) {
    size_t offset = 0;
    requireName(GetDnsName(message, offset));
    if (offset > message.size()) abort();
}

void readReply(std::string_view message) {
    const DnsMessage reply{NetBuf(message)};
    const Hostent host = reply.hostent();
    requireName(host.name);
    for (const std::string& alias : host.aliases) requireName(alias);
    for (const SrvRecord& service : reply.srvRecords()) requireName(service.target);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    const std::string_view input(reinterpret_cast<const char*>(data) + 1, size - 1);
    try {
        data[0] == 'n' ? readName(input) : readReply(input);
    } catch (const ZORVException&) {
    }
    return 0;
}
