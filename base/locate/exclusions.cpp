#include "base/locate/exclusions.h"

#include "base/dns/lookup.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/locate/kset.h"
#include "base/locate/service_records.h"
#include "base/locate/slots.h"

namespace zorv {

namespace {

LogCategory logger("network.state");

bool matches(const ValueListPtr& patterns, std::string_view name) {
    return matchesAnyPattern(*patterns, name, Case::ignored);
}

// Whether `entry` resolves to `dc`. Administrators also list controllers by short name, alias or
// address.
bool isNameOf(const std::string& entry, std::string_view dc, Deadline deadline) {
    try {
        const HostentPtr host = searchDomainLookup(entry, false, RouteCheck::no, deadline);
        return host && equalNoCase(host->name, dc);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "Can't tell which controller %s is: %s", entry.c_str(), e.what());
        return false;
    }
}

}  // namespace

bool isDomainBlocked(std::string_view domain) {
    const std::string name = lower(domain);
    if (name == getKsetDomain()) return false;
    const auto blocked = [&](const char* why) {
        LOG(logger, DEBUG, "Domain blocked: %s (%s)", name.c_str(), why);
        return true;
    };
    if (Props().getBool(PN::QUORAD_LDAP_TRUST_LOCAL_DOMAIN_ONLY,
                        defaults::QUORAD_LDAP_TRUST_LOCAL_DOMAIN_ONLY))
        return blocked("local domain only");
    ValueListPtr excluded = Props().getTrustedValueList(PN::QUORAD_EXCLUDED_DOMAINS);
    if (excluded->empty())
        excluded = Props().getTrustedValueList(PN::QUORAD_LDAP_TRUST_EXCLUDED_DOMAINS);
    if (matches(excluded, name)) return blocked("in black list");
    const ValueListPtr included = Props().getTrustedValueList(PN::QUORAD_INCLUDED_DOMAINS);
    return !included->empty() && !matches(included, name) && blocked("not in white list");
}

bool isDCBlocked(std::string_view dc, std::string_view domain, ServiceType service,
                 Deadline deadline) {
    const std::string name(dc);
    if (matches(Props().getValueList(PN::DNS_BLOCK), name)) {
        LOG(logger, DEBUG, "DC is blocked: %s", name.c_str());
        return true;
    }
    const std::string key = configuredServersKey(service, domain);
    const ValueListPtr allowed = Props().getValueList(key);
    if (allowed->empty() || listContains(*allowed, dc, Case::ignored)) return false;
    for (const std::string& entry : *allowed)
        if (isNameOf(entry, dc, deadline)) return false;
    LOG(logger, DEBUG, "DC is not in %s list: %s", key.c_str(), name.c_str());
    return true;
}

bool isDirectoryDomain(std::string_view domain) {
    const std::string name(domain);
    return !isMitRealmSlot()(name) && !isOutBoundTrustSlot()(name);
}

}  // namespace zorv
