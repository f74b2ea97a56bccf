#include "base/locate/kdc_locator.h"

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/locate/dc_info.h"
#include "base/locate/discovery.h"
#include "base/locate/sniffing.h"
#include "base/locate/thread_context.h"

namespace zorv {

static LogCategory logger("dns.findkdc");

static std::vector<KdcServer> asKdcs(const ServerList& found) {
    std::vector<KdcServer> servers;
    for (const ServerEntry& server : found)
        servers.push_back({whereToFind(server.name), server.port, server.name});
    return servers;
}

// The KDC that the thread is pinned to; null when there is none or it can't be used.
static DCInfoPtr forcedKdcOf(const std::string& domain, bool writable) {
    const std::string name = getForcedKdc(domain);
    if (name.empty()) return nullptr;
    // Use the cached record, so that not every request waits again for a KDC that has just failed.
    DCInfoPtr dc = internalGetDCInfo(name);
    if (!dc) dc = getDCInfo(name, Sniff::ifNeeded);
    return dc->up && (!writable || dc->has(DS_WRITABLE)) ? dc : nullptr;
}

std::vector<KdcServer> locateKdc(const std::string& realm, KdcService service) {
    const std::string domain = lower(realm);
    if (const std::string only = getForcedKdc(domain);
        getCacheAccess().forcedKdcOnly && !only.empty())
        return {{whereToFind(only)}};
    const bool writable = getCacheAccess().locatorMode;
    if (const DCInfoPtr dc = forcedKdcOf(domain, writable)) {
        LOG(logger, DEBUG, "Using forced DC %s", dc->name.c_str());
        return {{.host = dc->address, .name = dc->name}};
    }
    const ServiceType type = service == KdcService::kdc ? ServiceType::kdc : ServiceType::kpasswd;
    const GetDCFlags flags = writable ? GETDC_FLAGS_WRITABLE : GETDC_FLAGS_NONE;
    ServerList found = getDCsForDomain(domain, type, flags);
    // Controllers that count as dead may be back.
    if (found.empty()) found = getDCsForDomain(domain, type, flags | GETDC_FLAGS_DONT_READ_CACHE);
    return asKdcs(found);
}

std::vector<KdcServer> locateOtherKdc(const std::string& realm,
                                      const std::vector<std::string>& tried) {
    return asKdcs(
        getOtherDC(realm, ServiceType::kdc, tried,
                   getCacheAccess().locatorMode ? GETDC_FLAGS_WRITABLE : GETDC_FLAGS_NONE));
}

}  // namespace zorv
