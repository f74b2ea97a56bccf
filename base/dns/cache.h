// The answers that DNS gave lately. In memory only; every process has its own.
#pragma once

#include <string>

namespace zorv {

class DnsCache;
DnsCache& dnsCache();

class DnsCache final {
public:
    void flush();
    // Appends the contents as text, for diagnostics.
    void dumpCache(std::string& text) const;
};

}  // namespace zorv
