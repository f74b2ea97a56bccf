// Finding the users and groups of the automatic zone, where no attribute holds a Unix name or id.

#include <ldap.h>

#include "base/autozone/account_names.h"
#include "base/autozone/auto_schema.h"
#include "base/autozone/domain_prefixes.h"
#include "base/autozone/settings.h"
#include "base/autozone/unix_names.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/caches.h"
#include "base/foundation/logger.h"
#include "base/membership/batches.h"
#include "base/object/unix_id.h"
#include "base/users/attribute_lists.h"
#include "base/users/find.h"
#include "base/zones/conflicts.h"
#include "base/zones/zone_access.h"

namespace zorv {

using namespace autozone;

namespace {

LogCategory logger(AUTO_ZONE_LOG);

// Returns whether this zone has objects of `category`. A look-up of another category is logged.
bool hasObjectsOf(std::string_view category, const char* lookUpBy) {
    if (category == AD_GROUP_CATEGORY) return hasGroups();
    if (category == AD_USER_CATEGORY || category == AD_COMPUTER_CATEGORY) return true;
    if (isNisMapCategory(category))
        LOG(logger, DEBUG, "Skip %s lookup of %s on auto schema", lookUpBy,
            std::string(category).c_str());
    else
        LOG(logger, DEBUG, "Attempted %s lookup of a %s", lookUpBy, std::string(category).c_str());
    return false;
}

ADObjectList accountsOfRidId(uint32_t id, std::string_view category, CacheOps ops) {
    const SID sid = unixIdToSid(id);
    if (sid.empty()) return {};
    // Unlike the global catalog, this also finds the accounts of trusted forests.
    return {find(sid, *getAttributesForCategory(category), ops)};
}

// The id lacks a bit of the GUID's fourth byte, so only three bytes can be searched for.
ADObjectList accountsOfGuidId(uint32_t id, std::string_view category, CacheOps ops) {
    const std::string filter =
        VS("(&(objectGUID=\\%02X\\%02X\\%02X*)(objectCategory=%s))", id & 0xFF, id >> 8 & 0xFF,
           id >> 16 & 0xFF, std::string(category).c_str());
    ADObjectList accounts;
    const BindingPtr catalog = openCatalog();
    if (!catalog) return accounts;
    for (const ADObject& probe :
         catalog->search({.filter = filter, .attributes = *getMinimalAttrs()}, ops))
        accounts.push_back(find(probe.guid(), *getAttributesForCategory(category), ops));
    return accounts;
}

ADObjectList accountsThatMayHave(uint32_t id, std::string_view category, CacheOps ops) {
    const IdScheme scheme = getIdScheme();
    if (scheme == IdScheme::RidBased) return accountsOfRidId(id, category, ops);
    if (scheme == IdScheme::AppleGuid) return accountsOfGuidId(id, category, ops);
    return {dcCache().fetch(helperForCategory(category)->getIDLookUp()->lookupID(id))};
}

// Returns the cached account of `sid` if it has a Unix identity and has not expired, else a null
// object.
ADObject cachedUnixAccount(const SID& sid, std::string_view category, CacheOps ops) {
    if (!has(ops, CacheOps::read)) return nullptr;
    ADObjectHelper& helper = ADObjectHelper::instance();
    const ADObject cached = dcCache().fetch(helper.indexOfSid(sid));
    const bool serves = isUsable(cached) && cached.category() == category &&
                        helper.hasRequiredAttrs(cached) && !helper.expired(cached, ops);
    return serves ? cached : nullptr;
}

// Turns the filter's first test of "_UnixName" into a test of sAMAccountName.
void testAccountName(std::string& filter) {
    const std::string_view attribute = PN::ZORV_UNIXNAME, replacement = PN::AD_SAMACCOUNTNAME;
    const size_t position = filter.find(attribute);
    if (position == filter.npos)
        throw LDAPException(VS("zoneSearch: Missing expected attribute: %s filter: %s",
                               PN::ZORV_UNIXNAME, filter.c_str()),
                            LDAP_NO_SUCH_ATTRIBUTE);
    filter.replace(position, attribute.size(), replacement);

    const size_t equals = filter.find_first_not_of(' ', position + replacement.size());
    if (equals == filter.npos || filter[equals] != '=') return;
    const size_t start = filter.find_first_not_of(' ', equals + 1), end = filter.find(')', start);
    if (end != filter.npos)
        filter.replace(start, end - start, accountNameIn(filter.substr(start, end - start)));
}

}  // namespace

ADObject AutoSchema::findByUnixID(uint32_t id, std::string_view category, CacheOps ops) {
    LOG(logger, DEBUG, "findByUnixID - id:0x%x category:%s cacheOps:%x", id,
        std::string(category).c_str(), bitsOf(ops));
    if (!hasObjectsOf(category, "id")) return nullptr;
    for (const ADObject& candidate : accountsThatMayHave(id, category, ops)) {
        if (!isUsable(candidate) || candidate.category() != category) continue;
        // The account may have its id from another scheme, or only share three bytes of it.
        const ADObject account = ensureRequiredAttributes(candidate, ops);
        if (getUnixId(account, idAttributeOf(category)) == id) return account;
    }
    return nullptr;
}

ADObject AutoSchema::findByUnixName(std::string_view name, std::string_view category,
                                    CacheOps ops) {
    const std::string text(name);
    LOG(logger, DEBUG, "findByUnixName - name:%s category:%s cacheOps:%x", text.c_str(),
        std::string(category).c_str(), bitsOf(ops));
    if (!hasObjectsOf(category, "name")) return nullptr;
    return ensureRequiredAttributes(
        category == AD_GROUP_CATEGORY
            ? findGroupByADName(text, ops)
            : findUserByADName(text, ops, ForeignUser::create, UnixOnly::yes),
        ops);
}

ADObjectList AutoSchema::getExtensionObjects(const std::vector<std::string>& names,
                                             const ADBindPtr& binding, CacheOps ops, ExtType kind) {
    LOG(logger, DEBUG, "getExtensionObjects - cacheOps:%x extType:%d", bitsOf(ops),
        static_cast<int>(kind));
    const bool areUsers = kind == ExtType::user;
    ADObjectList accounts;
    std::vector<SID> missing;
    for (const std::string& name : names) {
        const SID sid(name);
        if (sid.empty()) continue;
        if (const ADObject cached =
                cachedUnixAccount(sid, areUsers ? AD_USER_CATEGORY : AD_GROUP_CATEGORY, ops);
            cached.isNull())
            missing.push_back(sid);
        else
            accounts.push_back(cached);
    }
    if (missing.empty()) return accounts;

    const std::string filter =
        std::string(areUsers ? "(&(objectCategory=User)" : "(&(objectCategory=Group)") +
        anyOf(missing, [](const SID& sid) { return "(objectSid=" + sid.toEscapedString() + ")"; }) +
        ")";
    // Preparing the accounts decides which of them are allowed.
    for (const ADObject& found :
         searchThrough(binding ? binding : dcBinding(),
                       {.filter = filter, .attributes = *getUserAndGroupAttributes()}, ops))
        if (found.hasValue(PN::ZORV_UNIXNAME))
            accounts.push_back(found);
        else
            LOG(logger, DEBUG, "SIDs %s disallowed in AutoZone.", found.sid().toMSString().c_str());
    return accounts;
}

DSObjectType AutoSchema::getSearchFilterCategory(std::string& filter) {
    const std::optional<DSObjectType> type = accountTypeIn(filter);
    if (type == DSObjectType_Group && !hasGroups())
        filter = "(objectClass=noGroupsInWorkstationMode)";
    return type ? *type : VXQSchema::getSearchFilterCategory(filter);
}

SchemaSearch AutoSchema::transformSchemaSearchFilter(std::string_view attribute,
                                                     std::string_view filter,
                                                     const AttributeList& requested) {
    SchemaSearch search{.filter = std::string(filter)};
    const std::optional<DSObjectType> type = accountTypeIn(filter);
    if (type == DSObjectType_Group && !hasGroups()) {
        search.objectType = getSearchFilterCategory(search.filter);
        return search;
    }
    if (!type || Props().getBool(PN::AUTO_SCHEMA_SEARCH_MAP_UNIXNAME_TO_CN, true)) {
        SchemaSearch rewritten =
            VXQSchema::transformSchemaSearchFilter(attribute, filter, requested);
        // This zone has no container in which a NIS map could be searched.
        if (rewritten.isNisMap) {
            rewritten.filter = filter;
            rewritten.transformed = false;
        }
        return rewritten;
    }

    LOG(logger, DEBUG, "Transforming zoneSearch filter %s", search.filter.c_str());
    search.objectType = *type;
    search.unixNameIteration = asksForAnyUnixName(attribute, filter);
    if (attribute == PN::ZORV_UNIXNAME) testAccountName(search.filter);
    return search;
}

}  // namespace zorv
