#include "base/nameservice/schema_search_data.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/ldap/names.h"
#include "base/nameservice/find_by_filter.h"
#include "base/object/unix_id.h"
#include "base/zones/conflicts.h"
#include "base/zones/hierarchy.h"
#include "base/zones/walk_failures.h"

namespace zorv {

namespace {

LogCategory logger("base.pagedsearchdata");

// A schema that refuses every search may never say that it has no more.
constexpr int MOST_FAILURES_IN_A_ROW = 100;

}  // namespace

SchemaLdapPagedSearchData::SchemaLdapPagedSearchData(ExtSchemaPtr schema, unsigned pageSize,
                                                     SchemaSearch search, ZoneQuery query)
    : LdapPagedSearchData2(ADObjectList()),
      m_schema(std::move(schema)),
      m_search(std::move(search)),
      m_query(std::move(query)),
      m_pageSize(pageSize) {
    try {
        startSearch();
    } catch (const ZORVException& error) {
        m_outage.keepOtherDomains(error);
        ++m_nextIndex;
    }
    LOG(logger, DEBUG, "SchemaLdapPagedSearchData  maxObjectCount %d ",
        m_query.maxObjects < 1 ? -1 : m_query.maxObjects);
}

SchemaLdapPagedSearchData::SchemaLdapPagedSearchData(ExtSchemaPtr schema, DSObjectType type,
                                                     int maxObjects, ADObjectList entries)
    : LdapPagedSearchData2(std::move(entries)),
      m_schema(std::move(schema)),
      m_search{.filter = {}, .objectType = type},
      m_query{.maxObjects = maxObjects},
      m_hasMoreSearches(false) {}

std::string SchemaLdapPagedSearchData::searchBase() const {
    const DSObjectType type = m_search.objectType;
    const std::string map =
        type == DSObjectType_Automount ? automountMapOfBase(m_query.mapName) : "";
    return map.empty() ? m_schema->getEnumerationBase(type, m_nextIndex)
                       : m_schema->containerName(AD_AUTOMOUNT_CATEGORY, {}, map);
}

void SchemaLdapPagedSearchData::startSearch() {
    const DSObjectType type = m_search.objectType;
    const BindingPtr binding = m_schema->getEnumerationBind(m_nextIndex, type);
    const std::string base = searchBase();
    try {
        restartSearch(m_pageSize, binding,
                      {.filter = m_search.filter,
                       .base = base,
                       .attributes = m_schema->getTypeAttributes(type)},
                      defaultOps);
    } catch (const LDAPNoSuchObjectException&) {
        // A zone without the container has no such objects, unless the zone has a new DN.
        m_schema->refreshZoneDN(m_schema->getExtensionBinding());
        if (searchBase() != base) return startSearch();
    }
    ++m_nextIndex;
}

bool SchemaLdapPagedSearchData::moveToNextZone() {
    if (!m_query.walkDepths) return false;
    const ZoneHierarchyPtr zones = loadedZoneHierarchy();
    const int current = zones->getSchemaDepth(*m_schema);
    if (current < 0) throw TryAgainException("The zones have changed during the search");
    const int depth = current + 1;
    if (depth > zones->getSchemaDepth()) {
        zones->requireAllZones(m_query.zoneFilter);
        return false;
    }
    const ExtSchemaPtr& schema = zones->getSchema(depth);
    m_search = schema->transformSchemaSearchFilter(m_query.keyAttribute, m_query.zoneFilter);
    m_schema = schema;
    m_nextIndex = 0;
    LOG(logger, DEBUG, "nextObject new search at next zone depth: %d", depth);
    return true;
}

bool SchemaLdapPagedSearchData::startNextSearch() {
    for (int failures = 0; m_hasMoreSearches;) {
        try {
            startSearch();
            return true;
        } catch (const DomainNotFoundException&) {
            m_hasMoreSearches = moveToNextZone();
        } catch (const ZORVException& error) {
            if (++failures == MOST_FAILURES_IN_A_ROW) throw;
            if (couldNotAsk(error)) m_outage.keepOtherDomains(error);
            LOG(logger, WARN, "nextObject got exception '%s' -- moving to next domain",
                error.what());
            ++m_nextIndex;
        }
    }
    return false;
}

bool SchemaLdapPagedSearchData::hasSoughtIdentity(const ADObject& object) const {
    if (!m_schema->usesExtensionObjects()) return true;
    const std::string category = getCategoryForType(m_search.objectType);
    const UnixIdentity found = identityFrom(*m_schema, m_entry, category);
    if (m_query.keyAttribute == idAttributeOf(category)) {
        // The client may also ask for a range of ids, or for any.
        const std::string sought = extractAttrValue(m_query.keyAttribute, m_query.zoneFilter);
        return !parseNumber<uint32_t>(sought) || !found.id ||
               getUnixId(object, m_query.keyAttribute) == found.id;
    }
    return m_query.keyAttribute != PN::ZORV_UNIXNAME || found.name.empty() ||
           object.getString(PN::ZORV_UNIXNAME) == found.name ||
           object.getString(PN::ZORV_OVERRIDDENNAME) == found.name;
}

ADObject SchemaLdapPagedSearchData::objectOf(const ADObject& entry) {
    const std::string category = getCategoryForType(m_search.objectType);
    try {
        const ADObject object = m_schema->getEnumerationObject(entry, category, defaultOps);
        if (!isUsable(object) || (isNisMapCategory(category) && isSkippedEntry(object)))
            return nullptr;
        return hasSoughtIdentity(object) && m_search.passesRanges(object) ? object : nullptr;
    } catch (const ZORVException& error) {
        if (couldNotAsk(error)) m_outage.keepOtherDomains(error);
        LOG(logger, DEBUG, "Skipping orphan object: %s", error.what());
        return nullptr;
    }
}

ADObject SchemaLdapPagedSearchData::nextEntry() {
    try {
        return LdapPagedSearchData2::nextObject();
    } catch (const ZORVException& error) {
        m_outage.keepOtherDomains(error);
        return nullptr;
    }
}

ADObject SchemaLdapPagedSearchData::nextObject() {
    touch();
    while (m_query.maxObjects < 1 || std::ssize(m_seen) < m_query.maxObjects) {
        if (m_entry.isNull()) m_entry = nextEntry();
        if (m_entry.isNull()) {
            if (startNextSearch()) continue;
            m_outage.rethrow();
            return nullptr;
        }
        const ADObject object = objectOf(m_entry);
        m_entry = nullptr;
        if (!object.isNull() && m_seen.insert(cacheKey(object)).second) return object;
    }
    LOG(logger, DEBUG, "SchemaLdapPagedSearchData object count exceeded");
    return nullptr;
}

SchemaLdapSearchData::SchemaLdapSearchData(ExtSchemaPtr schema, SchemaSearch search,
                                           ZoneQuery query)
    : SchemaLdapSearchData(
          collect({std::move(schema), configuredPageSize(), std::move(search), std::move(query)})) {
}

SchemaLdapSearchData::SchemaLdapSearchData(Results&& results)
    : LdapPagedSearchData2(std::move(results.objects)), m_outage(std::move(results.outage)) {}

SchemaLdapSearchData::Results SchemaLdapSearchData::collect(SchemaLdapPagedSearchData&& search) {
    Results all;
    try {
        for (ADObject object(nullptr); !(object = search.nextObject()).isNull();)
            all.objects.push_back(object);
    } catch (const ZORVException& error) {
        // The search had come to its end.
        all.outage.keepOtherDomains(error);
    }
    return all;
}

ADObject SchemaLdapSearchData::nextObject() {
    ADObject object = LdapPagedSearchData2::nextObject();
    if (object.isNull()) m_outage.rethrow();
    return object;
}

}  // namespace zorv
