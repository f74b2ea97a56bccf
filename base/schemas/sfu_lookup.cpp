// Finding the users and groups of an SFU zone.

#include <ldap.h>

#include <algorithm>
#include <set>

#include "base/directory/ad_object_helper.h"
#include "base/directory/find.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/schemas/sfu_schema.h"
#include "base/schemas/vxq_filters.h"
#include "base/zones/zone_access.h"

namespace zorv {

static LogCategory logger("base.schema.sfu");

namespace {

std::string anyOfTests(const std::set<std::string>& tests) {
    return tests.size() == 1 ? *tests.begin() : "(|" + joinStrings(tests, "") + ")";
}

// Returns the filter for the zone's accounts in which `field`, in either family of attributes,
// matches the test that `testOf` builds.
template <class TestOf>
std::string fieldFilter(const SfuSettings& zone, std::string_view category, const char* field,
                        const TestOf& testOf) {
    const bool isGroup = category == AD_GROUP_CATEGORY;
    std::set<std::string> tests;
    for (const SfuFamily family : {SfuFamily::rfc2307, SfuFamily::sfu30})
        tests.insert(testOf(
            zone.mapping(family).rows(isGroup ? ExtType::group : ExtType::user).at(field).name));
    const std::string kind =
        isGroup ? "(objectCategory=group)"
                : "(objectClass=User)(|(objectCategory=person)(objectCategory=computer))";
    return "(&" + kind + zone.nisDomainTest() + anyOfTests(tests) + ")";
}

}  // namespace

BindingPtr SFUSchema::getEnumerationBind(int index) {
    if (index == 0) return dcBinding();
    const std::vector<std::string> alternates = zoneValues(PN::ZORV_ALTERNATEDOMAINS);
    if (alternates.empty()) throw DomainNotFoundException("No alternate domains specified", 0);
    if (index < 0 || index > std::ssize(alternates))
        throw DomainNotFoundException(VS("domain index %d is invalid", index), 0);
    return getBinding(alternates[index - 1]);
}

std::string SFUSchema::searchBaseIn(const std::string& domain) {
    const std::vector<std::string> bases = zoneValues(PN::ZORV_ZONEBASE);
    if (bases.empty()) return {};
    const std::string domainDN = DN::dnFromDomain(domain);
    LOG(logger, DEBUG, "Looking for search base for %s", domainDN.c_str());
    for (const std::string& base : bases) {
        LOG(logger, TRACE, "Checking base %s", base.c_str());
        if (DN::isDN(base) && equalNoCase(DN::domainFromDN(base), domain)) return base;
    }
    LOG(logger, DEBUG, "No search base found for %s", domainDN.c_str());
    return {};
}

std::string SFUSchema::getSearchBase(const ADBindPtr& binding) {
    return searchBaseIn(binding ? binding->getDomain() : dcBinding()->getDomain());
}

std::string SFUSchema::getEnumerationBase(DSObjectType type, int index) {
    if (isAccount(getCategoryForType(type))) return getSearchBase(getEnumerationBind(index));
    return VXQSchema::getEnumerationBase(type, type == DSObjectType_Computer ? 0 : index);
}

std::string SFUSchema::getEnumerationFilter(DSObjectType type) {
    if (!isAccount(getCategoryForType(type))) return VXQSchema::getEnumerationFilter(type);
    return VS("(&(objectCategory=%s)%s)", type == DSObjectType_Group ? "group" : "user",
              ensureMappedAttributes()->nisDomainTest().c_str());
}

AttributeList SFUSchema::getTypeAttributes(DSObjectType type) {
    const std::string category = getCategoryForType(type);
    return isAccount(category) ? *getAttributesForCategory(category)
                               : VXQSchema::getTypeAttributes(type);
}

ADObject SFUSchema::getEnumerationObject(const ADObject& entry, std::string_view category,
                                         CacheOps ops) {
    if (!isAccount(category)) return VXQSchema::getEnumerationObject(entry, category, ops);
    if (category != AD_GROUP_CATEGORY && has(ops, CacheOps::read) &&
        !ADObjectHelper::instance().expired(entry, defaultOps))
        return entry;
    // The GUID alone does not lead to another forest.
    const ADObject current = find(DN::extendedDN(entry.guid(), entry.sid(), entry.dn()),
                                  *getAttributesForCategory(category), ops);
    return isUsable(current) ? current : nullptr;
}

ADObjectList SFUSchema::searchDomains(const std::string& filter, std::string_view category,
                                      CacheOps ops, const GuidList& except) {
    if (skipsCategory(category)) return {};
    const auto alternates = std::ssize(zoneValues(PN::ZORV_ALTERNATEDOMAINS));
    try {
        for (int index = 0; index <= alternates; ++index) {
            const BindingPtr binding = getEnumerationBind(index);
            ADObjectList found = searchThrough(binding,
                                               {.filter = filter,
                                                .base = getSearchBase(binding),
                                                .attributes = *getAttributesForCategory(category)},
                                               ops);
            std::erase_if(found, [&](const ADObject& each) {
                return std::ranges::count(except, each.guid());
            });
            if (!found.empty()) return found;
        }
    } catch (const LDAPException& error) {
        if (error.rc() != LDAP_FILTER_ERROR) throw;
    }
    return {};
}

ADObject SFUSchema::findByFilter(const std::string& filter, std::string_view category, CacheOps ops,
                                 const TargetTest& isSought) {
    if (!isAccount(category)) return VXQSchema::findByFilter(filter, category, ops, isSought);
    const ADObjectList found = searchDomains(filter, category, ops, {});
    if (found.size() > 1) LOG(logger, WARN, "found >1 entry matching %s in zone", filter.c_str());
    return found.size() == 1 ? found.front() : nullptr;
}

// This runs while another account is prepared, to see whether its id or name is taken here.
ADObject SFUSchema::findExtByFilter(const std::string& filter, std::string_view category,
                                    CacheOps ops, const GuidList& except) {
    if (!isAccount(category)) return VXQSchema::findExtByFilter(filter, category, ops, except);
    const CacheOps asIs =
        without(ops, CacheOps::store | CacheOps::cacheOnly) | CacheOps::unprepared;
    const ADObjectList found = searchDomains(filter, category, asIs, except);
    return found.empty() ? nullptr : found.front();
}

ADObjectList SFUSchema::getExtensionObjects(const std::vector<std::string>& names,
                                            const ADBindPtr& given, CacheOps ops, ExtType kind) {
    const bool areUsers = kind == ExtType::user;
    if (skipsCategory(areUsers ? AD_USER_CATEGORY : AD_GROUP_CATEGORY)) return {};
    std::set<std::string> tests;
    for (const std::string& name : names)
        if (const SID sid(name); !sid.empty())
            tests.insert("(objectSid=" + sid.toEscapedString() + ")");
    if (tests.empty()) return {};

    const ADBindPtr binding = given ? given : dcBinding();
    const std::string filter = "(&" + ensureMappedAttributes(binding)->nisDomainTest() +
                               (areUsers ? "(objectCategory=User)" : "(objectCategory=Group)") +
                               anyOfTests(tests) + ")";
    return searchThrough(binding,
                         {.filter = filter,
                          .base = getSearchBase(binding),
                          .attributes = *getAttributeList(AttrListId::userAndGroup)},
                         ops);
}

std::string SFUSchema::makeExtensionIdFilter(uint32_t id, std::string_view category,
                                             const ADBindPtr& binding) {
    if (!isAccount(category)) return VXQSchema::makeExtensionIdFilter(id, category, binding);
    return fieldFilter(*ensureMappedAttributes(binding), category,
                       category == AD_GROUP_CATEGORY ? PN::ZORV_GID : PN::ZORV_UID,
                       [&](const std::string& attribute) { return idTest(attribute + "=", id); });
}

std::string SFUSchema::makeExtensionNameFilter(std::string_view name, std::string_view category,
                                               const ADBindPtr& binding) {
    if (!isAccount(category)) return VXQSchema::makeExtensionNameFilter(name, category, binding);
    return fieldFilter(*ensureMappedAttributes(binding), category, PN::ZORV_UNIXNAME,
                       [&](const std::string& attribute) {
                           return "(" + attribute + "=" + DN::escapeLDAPString(name) + ")";
                       });
}

DSObjectType SFUSchema::getSearchFilterCategory(std::string& filter) {
    const std::optional<DSObjectType> type = accountTypeIn(filter);
    if (!type) return VXQSchema::getSearchFilterCategory(filter);
    filter = "(&" + filter + ensureMappedAttributes()->nisDomainTest() + ")";
    return *type;
}

SchemaSearch SFUSchema::transformSchemaSearchFilter(std::string_view attribute,
                                                    std::string_view filter,
                                                    const AttributeList& requested) {
    if (!accountTypeIn(filter))
        return VXQSchema::transformSchemaSearchFilter(attribute, filter, requested);
    const auto settings = ensureMappedAttributes();
    SchemaSearch search;
    std::set<std::string> filters;
    for (const SfuFamily family : {SfuFamily::rfc2307, SfuFamily::sfu30}) {
        search = transformFilter(
            attribute, filter, requested, [&](ExtType type) -> const auto& {
                return settings->mapping(family).rows(type);
            });
        filters.insert(search.filter);
    }
    search.filter = anyOfTests(filters);
    return search;
}

}  // namespace zorv
