#include "base/locate/startup.h"

#include "base/dns/slots.h"
#include "base/kerberos/slots.h"
#include "base/ldap/slots.h"
#include "base/locate/dc_info.h"
#include "base/locate/domain_time.h"
#include "base/locate/kdc_locator.h"

namespace zorv {

void startLocating() {
    locateKdcSlot().fill(locateKdc);
    lastKnownAddressSlot().fill([](const std::string& server) {
        const DCInfoPtr dc = getDCInfo(server, Sniff::never);
        return dc && dc->up ? dc->address : "";
    });
    domainTimeSlot().fill(domainSetTime);
}

}  // namespace zorv
