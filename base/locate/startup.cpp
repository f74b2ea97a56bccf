#include "base/locate/startup.h"

#include "base/dns/slots.h"
#include "base/kerberos/slots.h"
#include "base/ldap/slots.h"
#include "base/locate/dc_info.h"
#include "base/locate/discovery.h"
#include "base/locate/domain_time.h"
#include "base/locate/kdc_locator.h"

namespace zorv {

void startLocating() {
    locateKdcSlot().fill(locateKdc);
    locateOtherKdcSlot().fill(locateOtherKdc);
    kdcUnreachableSlot().fill(reportFailure);
    controllersOfSlot().fill([](const std::string& domain, bool anySite) {
        std::vector<std::string> names;
        for (const ServerEntry& server : getDCsForDomain(
                 domain, ServiceType::kdc,
                 anySite ? GETDC_FLAGS_GET_ALL | GETDC_FLAGS_ANY_SITE : GETDC_FLAGS_GET_ALL))
            names.push_back(server.name);
        return names;
    });
    lastKnownAddressSlot().fill(whereToFind);
    domainTimeSlot().fill(domainSetTime);
}

}  // namespace zorv
