/*
 * Fills the slots with functions that look up the agent's state when they are called, so later
 * changes to the domain list take effect.
 */
#include "base/domains/startup.h"

#include "base/binding/slots.h"
#include "base/domains/domain_list.h"
#include "base/domains/domain_queries.h"
#include "base/domains/joined_domain.h"
#include "base/domains/name_parsing.h"
#include "base/kerberos/slots.h"
#include "base/locate/slots.h"

namespace zorv {

void startDomains() {
    agentExistsSlot().fill([] { return joinedDomain() != nullptr; });
    isShuttingDownSlot().fill(isShuttingDown);
    isMitRealmSlot().fill(hasPlaceholderSid);
    isUnknownDomainSlot().fill([](const std::string& name) {
        // Before the start no name is reported as unknown, and the joined domain never is, even
        // when unlisted.
        return isStarted() && !getDomainList()->find(name) &&
               !equalNoCase(name, joinedDomainName());
    });
    isOutBoundTrustSlot().fill(
        [](const std::string& domain) { return isOutBoundTrust(domain, /*otherwise=*/false); });
    splitUpnSlot().fill([](const std::string& name) {
        // A name that can't be split comes back whole, with an empty domain.
        return splitUpn(name, Blocking::ignore).value_or(SplitName{name, ""});
    });
    parseNameSlot().fill(parseName);
}

}  // namespace zorv
