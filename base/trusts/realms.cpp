#include "base/trusts/realms.h"

#include "base/directory/bindings.h"
#include "base/domains/alt_upn.h"
#include "base/domains/domain_list.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/kerberos/krb5_conf.h"
#include "base/system/host_names.h"

namespace zorv {

static LogCategory logger("base.adagent.domaininfo");

void updateKrb5ConfWithDomains() {
    if (!isStarted()) throw TryAgainException("start up not complete", 0);
    LOG(logger, DEBUG, "Searching for domains for krb5.conf");
    KnownDomains known{.hostName = joinedHostName(),
                       .domain = joinedDomainName(),
                       .preferredDc = dcBinding()->getServer(),
                       .foreignUpnSuffixes = *getAltUpnMap()};
    known.altUpnSuffixes.insert(
        known.foreignUpnSuffixes.extract(lower(requireJoinedDomain()->forest)));
    const DomainListPtr domains = getDomainList();
    for (const DomainInfo& entry : *domains) {
        LOG(logger, DEBUG, "krb5Conf: Domain: %s, Site:%s", entry.name.c_str(), entry.site.c_str());
        known.domainSites.emplace_back(entry.name, entry.site);
    }
    updateKrb5Conf(known);
}

}  // namespace zorv
