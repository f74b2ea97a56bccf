// Finding the extension objects of targets, and the targets of extension objects.

#include <algorithm>

#include "base/cache/no_cache_mode.h"
#include "base/directory/find.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/schemas/nis_maps.h"
#include "base/schemas/vxq_filters.h"
#include "base/schemas/vxq_schema.h"
#include "base/schemas/zone_format.h"
#include "base/zones/profile_batch.h"
#include "base/zones/zone_access.h"
#include "base/zones/zone_helpers.h"

namespace zorv {

static LogCategory logger("base.schema.vxq");

namespace {

// Returns whether `extension` is not of `type`, and logs it if so.
bool extObjNotMatchedOrUnknown(const ADObject& extension, ExtType type) {
    if (type != ExtType::none && appliedExtType(extension) == type) return false;
    LOG(logger, DEBUG, "Ext Obj (GUID:%s, DN:%s) does not match %d or unknown.",
        extension.guid().toString().c_str(), extension.dn().c_str(), static_cast<int>(type));
    return true;
}

bool wasExtendedBy(const ADObject& target, const Guid& extension) {
    return target.hasValue(PN::ZORV_OBJECTEXTENDED) &&
           std::ranges::count(target[PN::ZORV_OBJECTEXTENDED], extension.toString()) > 0;
}

// Returns the filter for the extension objects of the account `name`, or an empty string when
// `name` has neither a SID nor an extended DN.
std::string linkTest(const std::string& name, bool withManagedBy) {
    const SID sid(name);
    const bool isExtendedDN = name.starts_with('<') && name.find(';') != name.npos;
    if (withManagedBy && isExtendedDN)
        return makeManagedByFilter(DN::dnFromExtendedDN(name),
                                   sid.empty() ? "" : makeParentLinkFilter(sid));
    if (sid.empty()) {
        LOG(logger, DEBUG, "Unexpected DN passed to getExtensionObjects() : %s", name.c_str());
        return {};
    }
    if (!withManagedBy || !joinedDomain()) return makeParentLinkFilter(sid);
    // managedBy holds a DN, which only the object itself can tell.
    const ADObject object = find(sid, *getAttributesForCategory(AD_GROUP_CATEGORY), defaultOps);
    if (!isUsable(object) || DN::isFakeObjDN(object.dn())) return makeParentLinkFilter(sid);
    return makeManagedByFilter(object.dn(), makeParentLinkFilter(sid));
}

// Joins the `linkTest` filters of all `names`. Returns an empty string when there are none.
std::string anyLinkTest(const std::vector<std::string>& names, bool withManagedBy) {
    std::string tests;
    int count = 0;
    for (const std::string& name : names) {
        const std::string test = linkTest(name, withManagedBy);
        tests += test;
        count += !test.empty();
    }
    LOG(logger, DEBUG, "The number of valid DN passed to getExtensionObjects() is %d", count);
    return count > 1 ? "(|" + tests + ")" : tests;
}

}  // namespace

bool VXQSchema::skipsCategory(std::string_view category) const {
    if (!hasSchemaFlag(getTypeForCategory(category))) return false;
    LOG(logger, DEBUG, "Skip %s ext objects at zone level %d", std::string(category).c_str(),
        getZoneLevel());
    return true;
}

ADObject VXQSchema::fetchExtension(const ADObject& target, const ADBindPtr& binding, CacheOps ops) {
    const std::string category = target.category();
    if (category == ZORV_ZONE_CATEGORY || findNisMap(category)) {
        markExtensionsApplied(target);
        return target;
    }
    if (skipsCategory(category)) return nullptr;

    const ExtType type = typeToExtend(target);
    const ProfileBatch* batch =
        category == AD_COMPUTER_CATEGORY ? nullptr : ProfileBatch::current();
    if (const auto known = batch ? batch->extensionsOf(target, *this, type) : std::nullopt)
        return matchExtension(target.dn(), type, category, *known);

    // A computer's own extension object may be in any zone: that is how a move is noticed.
    const bool inAnyZone = category == AD_COMPUTER_CATEGORY && type != ExtType::user;
    const ADBindPtr zoneBinding =
        inAnyZone ? bindingForAnyZone(binding) : getExtensionBinding(binding);
    const std::string container = inAnyZone ? "" : containerName(category, zoneBinding);

    if (const BindingPtr caching = asCachingBinding(zoneBinding)) {
        ADObject indexed = fetchIndexedExtension(target, container, *caching, ops);
        if (!indexed.isNull()) return indexed;
    }
    if (has(ops, CacheOps::cacheOnly) && !NoCacheMode::isSet()) return nullptr;

    const SearchRequest request{.filter = makeExtensionSearchFilter(target),
                                .base = container,
                                .attributes = m_extensionAttributes,
                                .scope = inAnyZone ? Scope::subtree : Scope::oneLevel};
    ADObjectList candidates = inAnyZone ? searchThrough(zoneBinding, request, ops)
                                        : searchContainer(zoneBinding, request, ops);
    if (inAnyZone) keepThoseInZones(candidates, zoneBinding);
    if (candidates.empty() && inAnyZone)
        return findComputerExtensionInForest(target, binding, zoneBinding);
    return matchExtension(target.dn(), type, category, candidates);
}

ADBindPtr VXQSchema::bindingForAnyZone(const ADBindPtr& given) {
    try {
        return getExtensionBinding(given);
    } catch (const NotFoundException& error) {
        // The host may have been moved because this zone was to be deleted.
        LOG(logger, INFO, "%s. Searching the computer's own domain for its zone.", error.what());
        return !given && joinedDomain() ? dcBinding() : given;
    }
}

// Fetches the extension object that the index has for `target`. Returns a null object when the
// index has none, or when that object was deleted, moved or linked to another target.
ADObject VXQSchema::fetchIndexedExtension(const ADObject& target, const std::string& container,
                                          VEDezurBinding& binding, CacheOps ops) {
    const Guid guid = ExtensionObjectHelper::instance().indexOf(target, getZoneLevel());
    if (guid.isNull()) return nullptr;
    if (isVersion2Compatible()) {
        // The directory changes managedBy when the target is moved, renamed or deleted, but not
        // the uSNChanged. Until then the link may lead to an account that has taken the DN over,
        // so an account that this extension object was not applied to before needs a young copy.
        ops = without(ops, CacheOps::revalidate);
        if (!wasExtendedBy(target, guid)) ops |= CacheOps::refresh;
    }
    // The index does not say in which domain a computer's extension object was found.
    const ADObject extension = container.empty()
                                   ? find(guid, m_extensionAttributes, ops)
                                   : binding.fetch(guid.toDN(), m_extensionAttributes, ops);
    if (!isUsable(extension)) return nullptr;
    if (!container.empty() && !equalNoCase(DN::parent(extension.dn()), container)) return nullptr;
    if (container.empty() && !isCacheOnly(ops)) {
        // Each host can write the links of its own extension object. One that lies in another zone
        // counts only when a search finds none in the joined zone.
        const std::string joinedZone = knownZoneDN();
        if (!joinedZone.empty() && !endsWith(extension.dn(), "," + joinedZone, Case::ignored))
            return nullptr;
    }
    if (container.empty() && isOutsideOfZones(extension)) return nullptr;
    const std::string linked = getTargetDN(extension);
    if (linked != target.sid().toDN() && !equalNoCase(linked, target.dn())) return nullptr;
    return matchExtension(target.dn(), typeToExtend(target), target.category(), {extension});
}

ADObject VXQSchema::findComputerExtensionInForest(const ADObject& computer,
                                                  const ADBindPtr& binding,
                                                  const ADBindPtr& searched) {
    LOG(logger, DEBUG, "Searching GC for computer extension object");
    const std::string host = computer.getString(PN::AD_DNSHOSTNAME);
    if (host.empty()) {
        LOG_DIAG(logger,
                 "Computer %s does not have dNSHostName attribute, skip searching for computer "
                 "extension (returning NULL)!",
                 computer.dn().c_str());
        return nullptr;
    }
    const std::string filter =
        "(&(displayName=" + m_computerMarker + ")(cn=" + DN::escapeLDAPString(host) + "))";
    const ADBindPtr catalog = catalogFor(binding);
    if (!catalog) throw SystemException("Bad bind passed in", 0);
    ADObjectList found = catalog->search({.filter = filter, .attributes = *getMinimalAttrs()});
    keepThoseInZones(found, catalog);
    LOG(logger, DEBUG, "Found %zu computer matching ext objs in GC search", found.size());
    if (found.empty()) return nullptr;
    if (found.size() > 1) {
        LOG(logger, WARN, "found >1 computer matching %s", filter.c_str());
        for (const ADObject& each : found)
            LOG(logger, WARN, "Potential duplicate orphan %s", each.dn().c_str());
    }

    const std::string dn = found.front().dn();
    LOG(logger, DEBUG, "Retrieving ext obj %s", dn.c_str());
    if (joinedDomain()) return find(dn, m_extensionAttributes, defaultOps);
    const std::string domain = DN::domainFromDN(dn);
    if (!isBindingTo(searched, domain))
        return fetchThrough(newBindingTo(domain, binding), dn, m_extensionAttributes, defaultOps);
    LOG(logger, DEBUG, "Found in GC but not DC.  Assuming deleted object replication delay: %s",
        dn.c_str());
    return nullptr;
}

ADObject VXQSchema::matchExtension(std::string_view searchText, ExtType wanted,
                                   std::string_view category,
                                   const ADObjectList& candidates) const {
    const auto isAcceptable = [&](const ADObject& candidate, ExtType type) {
        if (wanted != ExtType::none && !matchesExtType(wanted, type)) return false;
        if (wanted == ExtType::user && !fetchCramValue(candidate, item::ALT_GUID).empty()) {
            LOG(logger, DEBUG, "Skipping secondary user extension %s", candidate.dn().c_str());
            return false;
        }
        // The directory ignores case, and the names of netgroups do not.
        return category != AD_NETGROUP_CATEGORY ||
               searchText.find("description=" +
                               DN::escapeLDAPString(candidate.getString(PN::AD_DESCRIPTION))) !=
                   searchText.npos;
    };

    const std::string text(searchText);
    ADObject chosen(nullptr);
    std::set<ExtType> seen;
    bool hasDuplicates = false;
    for (const ADObject& candidate : candidates) {
        const ExtType type = getExtType(candidate);
        if (!isAcceptable(candidate, type)) continue;
        hasDuplicates |= !seen.insert(type).second;
        if (!chosen.isNull()) continue;
        LOG(logger, DEBUG, "Extension object '%s' found for search filter %s (extTypeFilter=0x%x)",
            candidate.dn().c_str(), text.c_str(), static_cast<unsigned>(wanted));
        chosen = candidate;
        chosen[PN::ZORV_EXTENSIONSAPPLIED] = static_cast<int>(type);
    }
    if (hasDuplicates) {
        LOG(logger, DEBUG, "Duplicate extension object types found for search filter %s",
            text.c_str());
        for (const ADObject& each : candidates) LOG(logger, DEBUG, "%s", each.dn().c_str());
    }
    return chosen;
}

ADObjectList VXQSchema::getExtensionObjects(const std::vector<std::string>& names,
                                            const ADBindPtr& binding, CacheOps ops, ExtType kind) {
    const char* category = kind == ExtType::user ? AD_USER_CATEGORY : AD_GROUP_CATEGORY;
    if (skipsCategory(category)) return {};
    const ADBindPtr zoneBinding = getExtensionBinding(binding);
    const std::string links = anyLinkTest(names, isVersion2Compatible());
    if (links.empty()) {
        LOG(logger, DEBUG, "Skip this search since there is no valid DN");
        return {};
    }

    const bool paged = Props().getBool(PN::QUORAD_SCHEMA_EXTENSIONS_SEARCH_ADD_PAGED_CONTROL, true);
    const bool skipMarker =
        Props().getBool(PN::QUORAD_SCHEMA_EXTENSIONS_SEARCH_SKIP_DISPLAYNAME_FILTER, false);
    LOG(logger, DEBUG,
        "VXQSchema::getExtensionObjects search scps - with paged control:%s, skip displayName "
        "filter:%s.",
        boolToString(paged).c_str(), boolToString(skipMarker).c_str());
    ADObjectList extensions =
        searchContainer(zoneBinding,
                        {.filter = skipMarker ? links : "(&" + markerTest(category) + links + ")",
                         .base = containerName(category, zoneBinding),
                         .attributes = m_extensionAttributes,
                         .scope = Scope::oneLevel,
                         .paged = paged},
                        ops);
    // These attributes are already set only on objects that the agent has prepared.
    for (const ADObject& extension : extensions) {
        markExtensionsApplied(extension);
        if (!extension.attributeExists(PN::ZORV_MANAGEDBY))
            extension[PN::ZORV_MANAGEDBY] = getTargetDN(extension);
    }
    if (skipMarker) {
        LOG(logger, DEBUG, "Removing SCPs from list which extension type do not match %d, if any.",
            static_cast<int>(kind));
        std::erase_if(extensions,
                      [&](const ADObject& each) { return extObjNotMatchedOrUnknown(each, kind); });
    }
    return extensions;
}

std::string VXQSchema::getTargetDN(const ADObject& extension) {
    if (findNisMap(extension.category())) return extension.dn();
    if (extension.attributeExists(PN::ZORV_MANAGEDBY))
        return extension.getString(PN::ZORV_MANAGEDBY);
    if (extension.hasValue(PN::AD_MANAGEDBY) && isVersion2Compatible())
        return extension.getString(PN::AD_MANAGEDBY);

    const std::string link = fetchCramValue(extension, item::PARENT_LINK);
    if (link.empty()) {
        LOG(logger, INFO,
            "Found orphaned object %s.  Please remove using ldapdelete or Analyze forest in the "
            "Halvard Console.",
            extension.dn().c_str());
    } else if (const SID sid(substringBefore(link, ":")); !sid.empty()) {
        return sid.toDN();
    } else {
        LOG(logger, WARN, "Bad attribute %s value %s:%s from %s", PN::AD_KEYWORDS,
            item::PARENT_LINK, link.c_str(), extension.dn().c_str());
    }
    // Without a value, so that the object is reported only once.
    extension[PN::ZORV_MANAGEDBY].clear();
    return {};
}

ADObject VXQSchema::fetchTarget(const ADObject& extension, std::string_view category,
                                CacheOps ops) {
    ADObject target = ExtSchema::fetchTarget(extension, category, ops);
    const std::string dn = getTargetDN(extension);
    if (!target.isNull() || !isVersion2Compatible() || !DN::isDN(dn) || isCacheOnly(ops) ||
        isUsable(find(dn, *getAttributesForCategory(category), ops)))
        return target;
    // The target may have been moved since the extension object was read.
    const ADObject current =
        find(extension.guid(), m_extensionAttributes, without(refreshOps, CacheOps::revalidate));
    return isUsable(current) && getTargetDN(current) != dn
               ? ExtSchema::fetchTarget(current, category, ops)
               : nullptr;
}

ADObjectList VXQSchema::findListByFilter(const std::string& filter, const std::string& base,
                                         const AttributeList& attributes, CacheOps ops) {
    ADBindPtr binding = getExtensionBinding(dcBinding());
    const std::string domain = DN::domainFromDN(base);
    if (!isBindingTo(binding, domain)) {
        LOG(logger, DEBUG, "getBinding for domain:%s using adagent's binding", domain.c_str());
        binding = getBinding(domain);
    }
    return searchThrough(
        binding,
        // A short key matches many entries of a large map, and only pages have no size limit.
        {.filter = filter,
         .base = base,
         .attributes = attributes,
         .scope = Scope::oneLevel,
         .paged = true},
        ops);
}

ADObjectList VXQSchema::findExtensions(const std::string& filter, std::string_view category,
                                       CacheOps ops) {
    if (skipsCategory(category)) return {};
    const SearchRequest request{.filter = filter,
                                .base = containerName(category),
                                .attributes = getCategoryAttributes(category),
                                .scope = Scope::oneLevel};
    // A NIS map may be that of another zone.
    return findNisMap(category) ? findListByFilter(filter, request.base, request.attributes, ops)
                                : searchContainer(getExtensionBinding(dcBinding()), request, ops);
}

ADObject VXQSchema::findExtByFilter(const std::string& filter, std::string_view category,
                                    CacheOps ops, const GuidList& except) {
    ADObjectList found = findExtensions(filter, category, ops);
    std::erase_if(found,
                  [&](const ADObject& each) { return std::ranges::count(except, each.guid()); });
    return matchExtension(filter, ExtType::none, category, found);
}

ADObject VXQSchema::findByFilter(const std::string& filter, std::string_view category, CacheOps ops,
                                 const TargetTest& isSought) {
    ADObject first(nullptr);
    ADObjectList found = findExtensions(filter, category, ops);
    for (;;) {
        const ADObject extension = matchExtension(filter, ExtType::none, category, found);
        if (extension.isNull()) return first;
        // The target may have been deleted, or have another name or id by now.
        ADObject target = fetchTarget(extension, category, ops);
        if (!target.isNull() && isSought(target)) return target;
        if (first.isNull()) first = target;
        std::erase_if(found, [&](const ADObject& each) { return each.guid() == extension.guid(); });
    }
}

ADObject VXQSchema::getEnumerationObject(const ADObject& entry, std::string_view category,
                                         CacheOps ops) {
    ADObject target = fetchTarget(entry, category, ops);
    if (target.isNull()) throw NotFoundException("Object not found", 0);
    return target;
}

std::string VXQSchema::getEnumerationBase(DSObjectType type, int index) {
    if (index != 0) throw DomainNotFoundException("VXQSchema only supports one binding", 0);
    return containerName(getCategoryForType(type));
}

void VXQSchema::getDomainsOfForeignUsers(std::set<std::string>& domains) {
    const ADObjectList users = searchThrough(
        getEnumerationBind(0),
        {.filter = "(&(keywords=foreign:True)" + getEnumerationFilter(DSObjectType_User) + ")",
         .base = getEnumerationBase(DSObjectType_User, 0),
         .attributes = getTypeAttributes(DSObjectType_User),
         .paged = true},
        defaultOps);
    if (users.empty()) LOG(logger, DEBUG, "Checking for foreign user in current zone: none found");
    for (const ADObject& user : users) {
        const std::string upn = fetchCramValue(user, item::UPN);
        const size_t at = upn.find('@');
        if (at == upn.npos) continue;
        LOG(logger, DEBUG, "Adding foreign domain to set : %s", upn.c_str() + at + 1);
        domains.insert(upn.substr(at + 1));
    }
}

}  // namespace zorv
