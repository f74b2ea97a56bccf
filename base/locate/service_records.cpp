#include "base/locate/service_records.h"

#include "base/dns/lookup.h"
#include "base/dns/query.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

LogCategory logger("dns.findsrv");

ServerList resolveConfigured(const ValueList& names, uint16_t port, Deadline deadline) {
    ServerList servers;
    std::exception_ptr failure;
    for (const std::string& name : names) {
        try {
            const HostentPtr host = searchDomainLookup(name, false, RouteCheck::no, deadline);
            if (hasAddresses(host)) servers.push_back({lower(host->name), port});
        } catch (const ZORVException&) {
            failure = std::current_exception();
        }
    }
    // A failed look-up matters only when no other server was resolved.
    if (servers.empty() && failure) std::rethrow_exception(failure);
    return servers;
}

ServerList FindSrvFromDns(const std::string& name, Deadline deadline) {
    LOG(logger, DEBUG, "FindSrvFromDns: %s", name.c_str());
    ServerList servers;
    if (const SrvRecordsPtr records = querySrvRecords(name, deadline))
        for (const SrvRecord& record : *records)
            servers.push_back({lower(record.target), record.port, record.priority, record.weight});
    return servers;
}

}  // namespace

std::string configuredServersKey(ServiceType service, std::string_view domain) {
    return (service == ServiceType::gc ? PN::DNS_GC_ : PN::DNS_DC_) + lower(domain);
}

std::optional<ServerList> PropLookup(ServiceType type, std::string_view domain,
                                     std::string_view site, Deadline deadline) {
    const Service& service = serviceOf(type);
    const ValueListPtr configured = Props().getValueList(configuredServersKey(type, domain));
    if (!configured->empty()) {
        ServerList servers = resolveConfigured(*configured, service.port, deadline);
        LOG(logger, DEBUG, "Return lookup %s from prop file", serverListToString(servers).c_str());
        return servers;
    }
    const std::string record = service.record + std::string("._tcp.") +
                               (site.empty() ? "" : std::string(site) + "._sites.") +
                               std::string(domain);
    ServerList servers = FindSrvFromDns(record, deadline);
    if (type == ServiceType::smb || type == ServiceType::ntp)
        for (ServerEntry& server : servers) server.port = service.port;
    const ValueListPtr blocked = Props().getValueList(PN::DNS_BLOCK);
    std::erase_if(servers, [&](const ServerEntry& server) {
        return matchesAnyPattern(*blocked, server.name, Case::ignored);
    });
    if (servers.empty()) return std::nullopt;
    return servers;
}

}  // namespace zorv
