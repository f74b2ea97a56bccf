#include "base/dns/resolv_conf.h"

#include <fstream>
#include <string_view>

#include "base/foundation/text.h"

namespace zorv {

namespace {

// Calls `use` with the value of each line that begins with `keyword`, in any case. A comment behind
// the value is cut off.
template <class Use>
void forEachValue(std::string_view keyword, Use use) {
    std::ifstream file("/etc/resolv.conf");
    for (std::string line; std::getline(file, line);) {
        const std::string text = trim(line.substr(0, line.find_first_of("#;")));
        if (startsWith(text, keyword, Case::ignored)) use(trim(text.substr(keyword.size())));
    }
}

}  // namespace

std::vector<std::string> GenericDNSConfig::readConfig() {
    std::vector<std::string> servers;
    forEachValue("nameserver", [&](const std::string& value) {
        const std::vector<std::string> words = tokenize(value, " \t");
        if (!words.empty()) servers.push_back(words.front());
    });
    return servers;
}

ResolvDomains readResolvDomainSearch() {
    ResolvDomains domains;
    forEachValue("domain", [&](const std::string& value) { domains.domain = value; });
    forEachValue("search", [&](const std::string& value) { domains.search = value; });
    return domains;
}

}  // namespace zorv
