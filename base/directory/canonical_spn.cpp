#include "base/directory/canonical_spn.h"

#include <krb5.h>

#include <algorithm>
#include <map>

#include "base/cache/attribute_lists.h"
#include "base/cache/categories.h"
#include "base/domains/spn_name.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"

namespace zorv {

namespace {

LogCategory logger("base.krb5spn");

// The services for which Active Directory accepts a host's own SPN.
constexpr char DEFAULT_HOST_ALIASES[] =
    "alerter,appmgmt,cisvc,clipsrv,browser,dhcp,dnscache,replicator,eventlog,eventsystem,"
    "policyagent,oakley,dmserver,dns,mcsvc,fax,msiserver,ias,messenger,netlogon,netman,netdde,"
    "netddedsm,nmagent,plugplay,protectedstorage,rasman,rpclocator,rpc,rpcss,remoteaccess,rsvp,"
    "samss,scardsvr,scesrv,seclogon,scm,dcom,cifs,spooler,snmp,schedule,tapisrv,trksvr,trkwks,ups,"
    "time,wins,www,http,w3svc,iisadmin,msdtc";

// Returns the SPNs to search for: the name itself and, if its service is an alias of "host", the
// "host" SPN. Returns none for a malformed name.
std::vector<std::string> candidatesFor(const std::string& name) {
    const std::optional<SpnName> spn = parseSpn(name);
    if (!spn) {
        LOG(logger, DEBUG, "Invalid service principal name format: %s", name.c_str());
        return {};
    }
    const ValueListPtr aliases =
        Props().getValueList(PN::QUORAD_KRB5_SPN_MAPPINGS, DEFAULT_HOST_ALIASES);
    if (equalNoCase(spn->service, "host") || !listContains(*aliases, spn->service, Case::ignored))
        return {spn->withoutRealm};
    LOG(logger, DEBUG, "service '%s' is in SPNMappings of host", spn->service.c_str());
    return {spn->withoutRealm, "host" + spn->withoutRealm.substr(spn->service.size())};
}

class SpnSearch final {
public:
    SpnSearch(ADBind& domain, ADBind& catalog, const DomainBindingCallback& otherDomain)
        : m_domain(domain), m_catalog(catalog), m_otherDomain(otherDomain) {}

    // The objects, in the order of their GUIDs, for the first candidate that has any.
    ADObjectList find(const std::string& name, const std::vector<std::string_view>& categories) {
        for (const std::string& candidate : candidatesFor(name)) {
            std::map<Guid, ADObject> found;
            for (const std::string_view category : categories) search(candidate, category, found);
            ADObjectList objects;
            for (const auto& [guid, object] : found) objects.push_back(object);
            if (!objects.empty()) return objects;
        }
        return {};
    }

private:
    void search(const std::string& spn, std::string_view category,
                std::map<Guid, ADObject>& found) {
        LOG(logger, DEBUG, "Searching for SPN %s for object category %s", spn.c_str(),
            std::string(category).c_str());
        const std::string filter = "(&(objectcategory=" + std::string(category) +
                                   ")(servicePrincipalName=" + DN::escapeLDAPString(spn) + "))";
        const AttrList attributes = getAttributesForCategory(category);
        bool isDomainAsked = false;
        try {
            for (const ADObject& object : m_domain.search({filter, "", *attributes}))
                found.emplace(object.guid(), object);
            isDomainAsked = true;
        } catch (const KELException& error) {
            LOG(logger, DEBUG, "Cannot search the domain: %s", error.what());
        }
        try {
            for (const ADObject& probe : m_catalog.search({filter, "", *getMinimalAttrs()}))
                if (!found.contains(probe.guid()))
                    if (const ADObject object = readWhole(probe, *attributes); !object.isNull())
                        found.emplace(object.guid(), object);
        } catch (const KELException&) {
            if (!isDomainAsked) throw;
        }
    }

    ADObject readWhole(const ADObject& probe, const AttributeList& attributes) {
        const FetchRequest request{probe.guid().toDN(), attributes};
        try {
            const std::string domain = DN::domainFromDN(probe.dn());
            if (domain == m_domain.getDomain()) return m_domain.fetch(request);
            const std::shared_ptr<ADBind> other = m_otherDomain ? m_otherDomain(domain) : nullptr;
            if (!other) throw KerberosException("No such domain: " + domain, KRB5_REALM_UNKNOWN);
            return other->fetch(request);
        } catch (const ZORVException& error) {
            LOG(logger, DEBUG, "Failed to fetch object '%s':%s", probe.dn().c_str(), error.what());
            return nullptr;
        }
    }

    ADBind& m_domain;
    ADBind& m_catalog;
    const DomainBindingCallback& m_otherDomain;
};

// Returns the SPN of `owner` that is `spn` followed by a DNS domain, or `spn` when there is none.
std::string withFullHostName(const std::string& spn, const ADObject& owner) {
    if (spn.find('.') != spn.npos) return spn;
    const ADAttribute& names = owner[PN::AD_SERVICEPRINCIPALNAME];
    const auto full =
        std::ranges::find_if(names, [&](const auto& name) { return name.starts_with(spn + "."); });
    return full == names.end() ? spn : *full;
}

}  // namespace

ADObjectList CanonicalSpn::findObjsWithSpn(ADBind& domain, ADBind& globalCatalog,
                                           const DomainBindingCallback& otherDomain,
                                           std::string_view category) const {
    return SpnSearch(domain, globalCatalog, otherDomain).find(m_name, {category});
}

std::string CanonicalSpn::canonicalize(ADBind& domain, ADBind& globalCatalog,
                                       const DomainBindingCallback& otherDomain) const {
    try {
        const ADObjectList owners = SpnSearch(domain, globalCatalog, otherDomain)
                                        .find(m_name, {AD_COMPUTER_CATEGORY, AD_USER_CATEGORY});
        if (owners.size() == 1) {
            const std::string spn = withFullHostName(parseSpn(m_name)->withoutRealm, owners[0]);
            const std::string canonical = spn + "@" + DN::domainFromDN(owners[0].dn());
            LOG(logger, DEBUG, "Canonical for SPN %s is %s", spn.c_str(), canonical.c_str());
            return canonical;
        }
        std::string dns;
        for (const ADObject& owner : owners) dns += owner.dn() + "; ";
        if (owners.empty())
            LOG(logger, DEBUG, "No such service principal: %s", m_name.c_str());
        else
            LOG(logger, ERROR,
                "Found %zu computers/service accounts [%s] with service principal name %s",
                owners.size(), dns.c_str(), m_name.c_str());
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "Failed to canonicalize the SPN '%s': %s", m_name.c_str(), error.what());
    }
    return {};
}

}  // namespace zorv
