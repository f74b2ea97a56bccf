#include "base/locate/kdc_locator.h"

#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/locate/dc_info.h"
#include "base/locate/discovery.h"
#include "base/locate/thread_context.h"

namespace zorv {

static LogCategory logger("dns.findkdc");

std::vector<KdcServer> locateKdc(const std::string& realm, KdcService service) {
    const std::string domain = lower(realm);
    const bool writable = getCacheAccess().locatorMode;
    if (const std::string forced = getForcedKdc(domain); !forced.empty()) {
        const DCInfoPtr dc = getDCInfo(forced, Sniff::ifNeeded);
        if (dc->up && (!writable || dc->has(DS_WRITABLE))) {
            LOG(logger, DEBUG, "Using forced DC %s", forced.c_str());
            return {{dc->address}};
        }
    }
    std::vector<KdcServer> servers;
    for (const ServerEntry& server : getDCsForDomain(
             domain, service == KdcService::kdc ? ServiceType::kdc : ServiceType::kpasswd,
             writable ? GETDC_FLAGS_WRITABLE : GETDC_FLAGS_NONE))
        servers.push_back({whereToFind(server.name), server.port});
    return servers;
}

}  // namespace zorv
