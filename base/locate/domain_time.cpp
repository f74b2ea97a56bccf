#include "base/locate/domain_time.h"

#include "base/dns/sntp.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/locate/discovery.h"

namespace zorv {

static LogCategory logger("base.adsettime");

bool domainSetTime(const std::string& domain) {
    ServerList servers;
    try {
        servers = getDCsForDomain(domain, ServiceType::ntp);
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Unable to find a DC for time sync: %s", e.what());
        return false;
    }
    std::string reason = "no time server";
    for (const ServerEntry& server : servers) {
        try {
            setTime(server.name);
            return true;
        } catch (const SystemException& e) {
            // Most likely the clock can't be set, and another server would not help.
            reason = e.what();
            break;
        } catch (const ZORVException& e) {
            reason = e.what();
        }
    }
    LOG(logger, WARN, "Unable to update time from local site: %s", reason.c_str());
    return false;
}

}  // namespace zorv
