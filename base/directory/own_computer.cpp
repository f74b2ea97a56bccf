/*
 * Finds the computer's own account in the directory and the site and controllers nearest to it.
 * The joined domain's facts steer the lookups: a known GUID leads straight to the account,
 * otherwise its SAM name is searched for. `findSite` writes a changed site back to those facts.
 * Finding the account throws unless there is exactly one match, while the check for a disabled
 * account and the choice of a local controller turn such errors into a plain result.
 */
#include "base/directory/own_computer.h"

#include <atomic>

#include "base/cache/categories.h"
#include "base/directory/bindings.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/locate/dc_info.h"
#include "base/locate/discovery.h"
#include "base/locate/sites.h"
#include "base/system/host_names.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent");

// A bit of "userAccountControl".
constexpr int ACCOUNT_DISABLED = 0x2;

void logMissingSite(const std::string& domain) {
    // One flag serves all domains: the first message in the process is logged as INFO, later ones
    // as DEBUG, even for another domain.
    static std::atomic_flag wasLogged;
    const std::string text =
        "Cannot find the " + domain +
        " site for this computer's network.  Please add this network to the proper site using "
        "Active Directory Sites and Services";
    if (wasLogged.test_and_set())
        LOG(logger, DEBUG, "%s", text.c_str());
    else
        LOG(logger, INFO, "%s", text.c_str());
}

ADObjectList readComputers(Binding& binding, CacheOps ops, const JoinedDomain& joined) {
    // Only this type of binding takes cache options; with any other type `ops` has no effect.
    auto* caching = dynamic_cast<VEDezurBinding*>(&binding);
    const AttrList attributes = getAttributesForCategory(AD_COMPUTER_CATEGORY);
    if (joined.computerGuid.isNull()) {
        const SearchRequest request{
            .filter = "(samAccountName=" + DN::escapeLDAPString(machineAccountName()) + ")",
            .base = DN::dnFromDomain(joined.domain),
            .attributes = *attributes};
        return caching ? caching->search(request, ops) : binding.search(request);
    }
    // The GUID still finds the object after it was renamed or moved. This way gives at most one
    // object, while the search above can give several.
    const FetchRequest request{.dn = joined.computerGuid.toDN(), .attributes = *attributes};
    const ADObject computer = caching ? caching->fetch(request, ops) : binding.fetch(request);
    return computer.isNull() ? ADObjectList() : ADObjectList{computer};
}

}  // namespace

void findSite() {
    const JoinedDomainPtr joined = requireJoinedDomain();
    const std::string site = getPreferredSite(joined->domain);
    // The site stored earlier is kept when none is found.
    if (site.empty()) return logMissingSite(joined->domain);
    LOG(logger, DEBUG, "Agent is in site %s", site.c_str());
    if (site == joined->site) return;
    LOG(logger, DEBUG, "Changing from site %s to %s", joined->site.c_str(), site.c_str());
    updateJoinedDomain([&](JoinedDomain& facts) { facts.site = site; });
}

std::string getNextClosestSite(std::string_view domain) {
    const std::string joined = lower(joinedDomainName());
    // Both names are in lower case, so the comparison below recognises the joined domain however
    // the caller wrote it.
    const std::string name = domain.empty() ? joined : lower(domain);
    return getNextClosestSite(name, name == joined);
}

std::string getBestLocalSiteDC(std::string_view domain, bool globalCatalog) {
    try {
        const ServerList servers =
            getDCsForDomain(domain, globalCatalog ? ServiceType::gc : ServiceType::ldap,
                            GETDC_FLAGS_IGNORE_KSET | GETDC_FLAGS_SPEED_SORT);
        // Only the first server of the sorted list is considered. If it is not marked as closest,
        // the result is empty, even if a later one is.
        if (!servers.empty() && getDCInfo(servers.front().name, Sniff::ifNeeded)->has(DS_CLOSEST))
            return servers.front().name;
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "getBestLocalSiteDC failed : %s", error.what());
    }
    return {};
}

ADObject findComputer(Binding* binding, UseCache useCache) {
    LOG(logger, DEBUG, "Looking for our computer object, cacheAllowed=%s",
        boolToString(useCache == UseCache::yes).c_str());
    const CacheOps ops =
        useCache == UseCache::yes ? defaultOps : without(refreshOps, CacheOps::read);
    ADObjectList found;
    try {
        // Holds the shared binding until the read is over; it is not fetched when the caller
        // supplies one.
        const BindingPtr own = binding ? nullptr : dcBinding();
        found = readComputers(binding ? *binding : *own, ops, *requireJoinedDomain());
    } catch (const LDAPNoSuchObjectException& error) {
        LOG(logger, DEBUG, "findComputer LDAP Exception: %s", error.what());
    }
    if (found.size() == 1) {
        LOG(logger, DEBUG, "Found our computer object %s", found.front().dn().c_str());
        return found.front();
    }
    std::string names;
    for (const ADObject& computer : found) names += " " + computer.getString(PN::ZORV_DN);
    if (!found.empty())
        LOG(logger, ERROR, "Our computer's SAM name is not unique:%s", names.c_str());
    // Thrown for no match as well as for several; only the latter logs an error with the names.
    // The code comes from `result`, not from the bit defined above.
    throw BaseException("Unable to fetch our computer object from AD: " + machineAccountName(),
                        result::ACCOUNT_DISABLED);
}

void cacheComputer() {
    JoinedDomain asAtStart = *requireJoinedDomain();
    // Without the GUID, `readComputers` searches by SAM name. Only this copy is changed, so the
    // shared facts keep their GUID.
    asAtStart.computerGuid = {};
    readComputers(*dcBinding(), defaultOps, asAtStart);
}

bool isMachineAccountEnabled(Binding* binding) {
    try {
        const ADObject computer = findComputer(binding, UseCache::no);
        // A value of 4098 (0x1002) has the bit and means disabled, 4096 (0x1000) does not. A
        // missing attribute reads as 0 and counts as enabled.
        if (!(computer.getInt(PN::AD_USERACCOUNTCONTROL, 0) & ACCOUNT_DISABLED)) return true;
        LOG(logger, DEBUG, "machine account is disabled");
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "Cannot check the machine account: %s", error.what());
    }
    // Also reached when the account could not be read, so false does not prove that it is
    // disabled.
    return false;
}

}  // namespace zorv
