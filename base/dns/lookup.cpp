#include "base/dns/lookup.h"

#include <exception>
#include <fstream>

#include "base/dns/cache.h"
#include "base/dns/resolv_conf.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/system/host_names.h"
#include "base/system/local_interfaces.h"

namespace zorv {

namespace {

LogCategory logger("dns.resolver");

const char* nameOf(LookupBy by) { return by == LookupBy::address ? "address" : "hostname"; }

bool hasDot(std::string_view name) { return name.find('.') != std::string_view::npos; }

// The domains that are appended to short names: `dns.search`, else those of /etc/resolv.conf.
std::vector<std::string> searchDomains() {
    std::vector<std::string> domains = *Props().getValueList(PN::DNS_SEARCH);
    if (!domains.empty()) return domains;
    const ResolvDomains configured = readResolvDomainSearch();
    domains = tokenize(configured.search, " \t");
    if (!configured.domain.empty()) domains.insert(domains.begin(), configured.domain);
    return domains;
}

// Looks a host up in one source after the other. The failure of a source is thrown only when no
// other source knows the host.
class Search final {
public:
    // Asks one source. Returns whether the host has been found with an address.
    template <class Place>
    bool in(Place lookup) {
        try {
            const HostentPtr host = lookup();
            if (host) m_host = host;
        } catch (const ZORVException&) {
            if (!m_failure) m_failure = std::current_exception();
        }
        return hasAddresses(m_host);
    }

    HostentPtr result() const {
        if (m_failure && !hasAddresses(m_host)) std::rethrow_exception(m_failure);
        return m_host;
    }

private:
    HostentPtr m_host;
    std::exception_ptr m_failure;
};

HostentPtr hostsFileLookup(std::string_view key, LookupBy by) {
    if (Props().getBool(PN::DNS_CHECK_ETC_HOSTS, true)) return EtcHostsLookup(key, by);
    LOG(logger, DEBUG, "dns.check.etc.hosts is false, skipping check on /etc/hosts");
    return nullptr;
}

}  // namespace

HostentPtr IntegratedLookup(std::string_view key, LookupBy by, RouteCheck routeCheck,
                            Deadline deadline) {
    Search search;
    const bool isName = by == LookupBy::name;
    const auto askDns = [&] {
        return isName ? queryHost(key, routeCheck, deadline) : queryPtr(key, deadline);
    };
    const auto askInDomains = [&] {
        const bool isShort = isName && !hasDot(key);
        return isShort ? searchDomainLookup(key, true, routeCheck, deadline) : nullptr;
    };
    search.in([&] { return hostsFileLookup(key, by); }) || search.in(askDns) ||
        search.in(askInDomains) || search.in([&] { return LocalIFLookup(key, by); });
    return search.result();
}

HostentPtr EtcHostsLookup(std::string_view key, LookupBy by) {
    LOG(logger, TRACE, "EtcHostsLookup: looking up %s(%s) from /etc/hosts",
        std::string(key).c_str(), nameOf(by));
    std::ifstream file("/etc/hosts");
    if (!file) {
        LOG(logger, WARN, "cannot open /etc/hosts");
        return nullptr;
    }
    for (std::string line; std::getline(file, line);) {
        const std::vector<std::string> items = tokenize(substringBefore(line, "#"), " \t\r");
        if (items.size() < 2 || !isIPv4Address(items[0])) continue;
        const std::vector<std::string> names(items.begin() + 1, items.end());
        if (by == LookupBy::address ? items[0] != key : !listContains(names, key, Case::ignored))
            continue;
        LOG(logger, TRACE, "EtcHostsLookup: found %s", line.c_str());
        return std::make_shared<const Hostent>(
            Hostent{names[0], {names.begin() + 1, names.end()}, {items[0]}});
    }
    LOG(logger, TRACE, "EtcHostsLookup: not found");
    return nullptr;
}

HostentPtr LocalIFLookup(std::string_view key, LookupBy by) {
    LOG(logger, TRACE, "LocalIFLookup: looking up %s(%s) from local IF", std::string(key).c_str(),
        nameOf(by));
    Hostent host;
    if (equalNoCase(key, "localhost") || key == "127.0.0.1") {
        host = {"localhost", {}, {"127.0.0.1"}};
    } else {
        host.name = shortLocalHostName();
        if (by == LookupBy::name && !equalNoCase(key, host.name)) return nullptr;
        for (const LocalInterface& interface : getLocalInterfaces(InterfaceState::up, false)) {
            const std::string address = interface.address.toString();
            if (by == LookupBy::name || address == key) host.addresses.push_back(address);
        }
    }
    if (host.addresses.empty()) {
        LOG(logger, TRACE, "LocalIFLookup: not found");
        return nullptr;
    }
    LOG(logger, DEBUG, "LocalIFLookup: found %s/%s", host.name.c_str(),
        joinStrings(host.addresses, "/").c_str());
    return std::make_shared<const Hostent>(std::move(host));
}

HostentPtr searchDomainLookup(std::string_view name, bool skipPlain, RouteCheck routeCheck,
                              Deadline deadline) {
    if (name.empty()) return nullptr;
    Search search;
    if (!skipPlain) {
        const bool found =
            search.in([&] { return IntegratedLookup(name, LookupBy::name, routeCheck, deadline); });
        // IntegratedLookup has already tried a name without a dot in the search domains.
        if (found || !hasDot(name)) return search.result();
    }
    const std::string base = std::string(name) + (name.ends_with('.') ? "" : ".");
    for (const std::string& domain : searchDomains()) {
        const bool found = search.in(
            [&] { return IntegratedLookup(base + domain, LookupBy::name, routeCheck, deadline); });
        if (!found) continue;
        dnsCache().write(DnsCache::Kind::host, name, {search.result(), nullptr, routeCheck});
        break;
    }
    return search.result();
}

std::string FindPtrFromDns(std::string_view address, Deadline deadline) {
    const HostentPtr host = queryPtr(address, deadline);
    if (!host) LOG(logger, DEBUG, "FindPtrFromDns failed: No PTR answer");
    return host ? lower(host->name) : "";
}

std::string canonicalHostName(std::string_view name, Deadline deadline) {
    const HostentPtr host = IntegratedLookup(name, LookupBy::name, RouteCheck::yes, deadline);
    return hasAddresses(host) ? lower(host->name) : "";
}

}  // namespace zorv
