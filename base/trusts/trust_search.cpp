#include "base/trusts/trust_search.h"

#include "base/directory/bindings.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/ldap/errors.h"

namespace zorv {

static LogCategory logger("base.adagent.domaininfo");

const AttributeList& trustAttrList() {
    static const auto& names =
        *new AttributeList{PN::AD_OBJECTCATEGORY, PN::AD_CN,
                           "securityIdentifier",  PN::AD_TRUSTATTRIBUTES,
                           PN::AD_TRUSTDIRECTION, PN::AD_MSDS_TRUSTFORESTTRUSTINFO,
                           PN::AD_TRUSTTYPE,      PN::AD_FLATNAME};
    return names;
}

std::shared_ptr<ADBinding> bindForTrustSearch(const ADTarget& target) {
    const BindingPtr own = dcBinding();
    auto binding =
        std::make_shared<ADBinding>(target, own->getCCacheName(), own->getKerberosContext());
    binding->setGicCallback(own->getKerberosContext()->gicCallback());
    if (const int64_t seconds = Props().getTime(PN::QUORAD_LDAP_TRUST_TIMEOUT, 's',
                                                defaults::QUORAD_LDAP_TRUST_TIMEOUT);
        seconds > 0)
        binding->setSearchTimeout(std::chrono::seconds(seconds));
    return binding;
}

std::optional<FoundTrusts> getDomainTrusts(const std::string& domain, const std::string& site,
                                           const std::string& filter,
                                           const AttributeList& attributes) {
    const auto search = [&](bool globalCatalog) {
        return bindForTrustSearch({.domain = domain, .globalCatalog = globalCatalog, .site = site})
            ->search({.filter = filter, .attributes = attributes});
    };
    LOG(logger, DEBUG, "Searching %s site:%s for trust objects", domain.c_str(), site.c_str());
    try {
        try {
            return FoundTrusts{search(/*globalCatalog=*/true), /*isWholeForest=*/true};
        } catch (const ZORVException& e) {
            if (!isConnectionFailure(e) || isShuttingDown()) throw;
        }
        LOG(logger, DEBUG, "Can't contact domain %s GC, trying DC", domain.c_str());
        FoundTrusts found{search(/*globalCatalog=*/false), /*isWholeForest=*/false};
        LOG(logger, INFO,
            "%s GC unavailable. Some forest and domain trust relationships may be unavailable",
            domain.c_str());
        return found;
    } catch (const ZORVException& e) {
        if (isConnectionFailure(e))
            LOG(logger, INFO,
                "%s unavailable. Some forest and domain trust relationships may be unavailable",
                domain.c_str());
        else
            LOG(logger, INFO, "%s trust object may be invalid: %s", domain.c_str(), e.what());
        return std::nullopt;
    }
}

}  // namespace zorv
