#include "preflint/net_group.h"

#include "base/foundation/exception.h"
#include "preflint/dns_checks.h"
#include "preflint/local_checks.h"
#include "preflint/scripts.h"
#include "preflint/settings.h"
#include "preflint/test.h"

namespace preflint {

bool runNetGroup() {
    runCheckScript("netcheck.sh");
    bool canGoOn;
    try {
        canGoOn = dnsCheck();
    } catch (const BadDataException& e) {
        Test test("DNSCHECK", "Analyze DNS servers");
        test.fail({"Failed to choose DNS server.", e.what()});
        return false;
    }
    // With -s the run can do without DNS, because the names may all be in /etc/hosts.
    if (!settings().serverName.empty()) canGoOn = checkServerOption();
    if (canGoOn) whatSsh();
    return canGoOn;
}

}  // namespace preflint
