#include "base/kerberos/kdc_servers.h"

#include <krb5.h>
#include <netdb.h>
#include <sys/socket.h>

#include <memory>

#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/system/sockaddr.h"

namespace zorv {

namespace {

LogCategory logger("dns.findkdc");

std::optional<std::vector<KdcServer>> locate(const std::string& realm, KdcService service) {
    try {
        return locateKdcSlot()(realm, service);
    } catch (const std::exception& e) {
        LOG(logger, DEBUG, "Locating the controllers of %s failed: %s", realm.c_str(), e.what());
        return std::vector<KdcServer>();
    }
}

}  // namespace

std::vector<in_addr_t> ResolveName(const std::string& host) {
    addrinfo hints{};
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (const int result = getaddrinfo(host.c_str(), nullptr, &hints, &found)) {
        LOG(logger, DEBUG, "Failed to lookup %s res=%d", host.c_str(), result);
        return {};
    }
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, freeaddrinfo);
    std::vector<in_addr_t> addresses;
    for (; found; found = found->ai_next)
        addresses.push_back(reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr.s_addr);
    return addresses;
}

std::optional<std::vector<std::string>> findKdcServers(const std::string& realm,
                                                       KdcService service) {
    const int type = static_cast<int>(service);
    const int defaultPort = service == KdcService::kdc ? 88 : 464;
    LOG(logger, DEBUG, "DC locator for %s, service:%s(%d), default port:%d", realm.c_str(),
        service == KdcService::kdc ? "KDC" : "KPASSWD", type, defaultPort);
    const auto located = locate(realm, service);
    if (!located) return std::nullopt;

    std::vector<std::string> servers;
    for (const KdcServer& server : *located) {
        const int port = server.port ? server.port : defaultPort;
        for (const in_addr_t address : ResolveName(server.host)) {
            std::string entry = ipv4ToText(address) + ":" + std::to_string(port);
            LOG(logger, DEBUG, "hostname %s port %d toAddrString %s ", server.host.c_str(), port,
                entry.c_str());
            if (!listContains(servers, entry, Case::exact)) servers.push_back(std::move(entry));
        }
    }
    if (servers.empty()) {
        const std::string reason =
            located->empty()
                ? VS("Unable to locate service (type %d) (port:%d) for domain %s ", type,
                     defaultPort, realm.c_str())
                : VS("Failed to find any service (type %d) for %s", type, realm.c_str());
        LOG(logger, DEBUG, "%s", reason.c_str());
        throw KerberosException(reason, KRB5_REALM_CANT_RESOLVE);
    }
    return servers;
}

}  // namespace zorv
