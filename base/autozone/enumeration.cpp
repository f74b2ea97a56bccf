// The walks over all users or groups of the automatic zone.

#include <algorithm>
#include <climits>

#include "base/autozone/auto_schema.h"
#include "base/autozone/settings.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/domains/domain_list.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/locate/exclusions.h"
#include "base/users/account_state.h"
#include "base/users/attribute_lists.h"
#include "base/users/group_helper.h"
#include "base/users/user_helper.h"
#include "base/zones/walk_failures.h"

namespace zorv {

using namespace autozone;

namespace {

LogCategory logger(AUTO_ZONE_LOG);

constexpr int DEFAULT_RETURN_MAX = 1000;

bool isUserType(DSObjectType type) { return getCategoryForType(type) == AD_USER_CATEGORY; }

// Returns whether `category` is a NIS map, and logs it if so.
bool skipsNisMap(const std::string& category) {
    if (!isNisMapCategory(category)) return false;
    LOG(logger, DEBUG, "Skip enumeration of category '%s' on auto schema.", category.c_str());
    return true;
}

// Lists the joined domain first, then the trusted ones in list order. Names are compared without
// case, so the joined domain is not walked twice when the domain list holds it as well. The result
// is empty on a host that is not joined.
std::vector<std::string> listedDomains() {
    if (!joinedDomain()) return {};
    std::vector<std::string> names{joinedDomainName()};
    const DomainListPtr domains = getDomainList();
    for (const DomainInfo& domain : *domains)
        if (domain.trustDirection == TrustDirection::twoWay && domain.sid != placeholderSid() &&
            !isDomainBlocked(domain.name) && !listContains(names, domain.name, Case::ignored))
            names.push_back(domain.name);
    return names;
}

// Decides whether a listing shows the account. It needs a Unix name, so an object without a
// derived identity is left out. Disabled accounts are dropped, as are all groups while hasGroups()
// is false.
bool isListed(const ADObject& account) {
    if (!isUsable(account) || !account.hasValue(PN::ZORV_UNIXNAME)) return false;
    if (account.category() != AD_GROUP_CATEGORY) return !accountDisabled(account);
    return hasGroups() && account.getString(PN::AD_DISPLAYNAME) != "zone_nis_servers";
}

bool iteratesCache() { return Props().getBool(PN::AUTO_SCHEMA_ITERATE_CACHE, false); }

// `operation` serves only the error text. Types other than users and groups throw.
UnixObjectHelper& helperFor(DSObjectType type, const char* operation) {
    if (isUserType(type)) return UserObjectHelper::instance();
    if (type == DSObjectType_Group) return GroupObjectHelper::instance();
    throw BaseException(VS("Illegal DSObjectType value in  AutoSchema::%s: %d", operation, type),
                        result::BAD_DATA);
}

ADObject nextCachedItem(SessionLevel& level, DSObjectType type) {
    const UnixObjectHelper& helper = helperFor(type, "nextItem");
    // The count, not the cursor, tells whether the walk has begun. It grows only when an item is
    // found, so after an empty result the next call starts from the first item again.
    const ADObject item = level.itemsHandedOut == 0 ? helper.getFirstByID(level.cursor)
                                                    : helper.getNextByID(level.cursor);
    if (item.isNull())
        level.listEnded = true;
    else
        ++level.itemsHandedOut;
    return item;
}

}  // namespace

int AutoSchema::getSearchReturnMax(int) const {
    // Clamping keeps a huge limit a limit: 3000000000 becomes 2147483647, where a plain cast would
    // turn negative and nextItem would read that as unlimited.
    return static_cast<int>(std::clamp<int64_t>(
        decimalSetting(PN::AUTO_SCHEMA_SEARCH_RETURN_MAX, DEFAULT_RETURN_MAX), INT_MIN, INT_MAX));
}

BindingPtr AutoSchema::getEnumerationBind(int index) {
    LOG(logger, DEBUG, "getEnumerationBind for index %d", index);
    const std::string base = getEnumerationBase(DSObjectType_Any, index);
    // An empty base means that the index is past the last domain or the host is not joined; both
    // end in the exception.
    if (base.empty()) throw DomainNotFoundException("No more domains", 0);
    return getBinding(DN::domainFromDN(base));
}

std::string AutoSchema::getEnumerationBase(DSObjectType type, int index) {
    if (skipsNisMap(getCategoryForType(type))) return {};
    // Built anew on each call, so an index can point to another domain once trusts or exclusions
    // change.
    const std::vector<std::string> domains = listedDomains();
    return index >= 0 && index < std::ssize(domains) ? DN::dnFromDomain(domains[index]) : "";
}

std::string AutoSchema::getEnumerationFilter(DSObjectType type) {
    // Both conditions are needed: computers are also of class user, and contacts are also of
    // category person.
    if (isUserType(type)) return "(&(objectClass=user)(objectCategory=person))";
    // Types other than users and groups, and groups while hasGroups() is false, get a filter that
    // asks for neither.
    return type == DSObjectType_Group && hasGroups() ? "(objectCategory=group)"
                                                     : "(objectCategory=noGroupsInWorkstationMode)";
}

AttributeList AutoSchema::getTypeAttributes(DSObjectType type) {
    return isUserType(type) ? *getUserAttributes() : *getGroupAttributes();
}

ADObject AutoSchema::getEnumerationObject(const ADObject& entry, std::string_view category,
                                          CacheOps ops) {
    if (skipsNisMap(entry.category()) || !isListed(entry)) return nullptr;
    // An entry is returned as it is only if the caller allows cache reads and it has not expired.
    // Otherwise it is looked up again and must pass isListed once more, since it may have been
    // disabled meanwhile.
    if (has(ops, CacheOps::read) && !ADObjectHelper::instance().expired(entry, defaultOps))
        return entry;
    // The GUID alone does not lead to another forest.
    const ADObject current = find(DN::extendedDN(entry.guid(), entry.sid(), entry.dn()),
                                  *getAttributesForCategory(category), ops);
    return isListed(current) ? current : nullptr;
}

ADObject AutoSchema::nextItem(SessionLevel& level, DSObjectType type) {
    // Comes before the limit check, so a group already begun can be completed even when it was the
    // last one allowed.
    if (type == DSObjectType_Group && level.unfinishedGroup != 0) return currentItem(level, type);
    const int limit = getSearchReturnMax(0);
    if (!skipsNisMap(getCategoryForType(type))) {
        // The limit does not apply to a walk over the cache.
        if (iteratesCache()) return nextCachedItem(level, type);
        // A limit below 1 means none. With 1000, the call made after 1000 items logs the warning
        // and ends the list.
        if (limit < 1 || level.itemsHandedOut < limit) return VXQSchema::nextItem(level, type);
        warnOfLimit(type, limit);
    }
    level.listEnded = true;
    level.searchIndex = 0;
    return nullptr;
}

ADObject AutoSchema::currentItem(SessionLevel& level, DSObjectType type) {
    if (!iteratesCache()) return VXQSchema::currentItem(level, type);
    if (!level.started || level.atEnd) return nullptr;
    const UnixObjectHelper& helper = helperFor(type, "currentItem");
    // In a cache walk the cursor holds a Unix ID as text. If it does not parse, there is no
    // current item.
    const auto id = parseNumber<uint32_t>(level.cursor);
    return id ? dcCache().fetch(helper.lookupID(*id)) : nullptr;
}

void AutoSchema::populateCache(DSObjectType type, std::string_view extraFilter,
                               const PopulateObserver& observer) {
    // Throws while the lists cannot be read, so nothing is fetched then, whatever the type.
    const AllowLists lists = allowLists();
    // With a restriction, the listed accounts are fetched directly and `extraFilter` is not used.
    // Only the unrestricted case falls back to the general search.
    if (type == DSObjectType_User && lists.restrictsUsers())
        lists.populateUsers(getSearchReturnMax(0), observer);
    else if (type == DSObjectType_Group && lists.restrictsGroups())
        lists.populateGroups(getSearchReturnMax(0), observer);
    else
        VXQSchema::populateCache(type, extraFilter, observer);
}

}  // namespace zorv
