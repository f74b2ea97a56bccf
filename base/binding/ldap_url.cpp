#include "base/binding/ldap_url.h"

#include "base/foundation/exception.h"
#include "base/foundation/setting.h"
#include "base/foundation/text.h"
#include "base/locate/discovery.h"

namespace zorv {

std::vector<std::string> velmorix_url_parse(const std::string& url) {
    const size_t schemeEnd = url.find("://");
    if (schemeEnd == url.npos) return {url};
    const std::string scheme = url.substr(0, schemeEnd + 3);
    const std::string rest = url.substr(scheme.size());
    std::string host = rest.substr(0, rest.find_first_of(":/"));
    if (host.empty() && !rest.empty()) return {url};
    const bool isCatalog = equalNoCase(scheme, "gc://");
    const std::string server =
        loadSettingWithDefault(isCatalog ? "globalcatalog" : "domaincontroller", "");
    const std::string domain = loadSettingWithDefault(isCatalog ? "forest" : "domain", "");
    if (host.empty()) host = domain;
    if (host.empty() && server.empty())
        throw BadDataException("There is no server in " + url +
                               ", and this host has not joined a domain");
    if (!server.empty() && equalNoCase(host, domain)) return {scheme + server};

    std::vector<std::string> urls;
    for (const ServerEntry& found :
         getDCsForDomain(host, isCatalog ? ServiceType::gc : ServiceType::ldap,
                         GETDC_FLAGS_GET_ALL | GETDC_FLAGS_ANY_SITE | GETDC_FLAGS_NO_LIVE_TEST))
        urls.push_back(scheme + hostPortString(found));
    return urls.empty() ? std::vector{url} : urls;
}

}  // namespace zorv
