// Walks over the objects that a name-service search finds in a zone: through all of the schema's
// domains or containers and, when asked, on through the zones beyond it. Like the iterators that
// they derive from, these throw when a controller can't be reached; they never just end.
#pragma once

#include <string>
#include <unordered_set>

#include "base/directory/paged_search_data.h"
#include "base/zones/ext_schema.h"

namespace zorv {

// A search as the client has asked it.
struct ZoneQuery {
    // The first two arguments of `transformSchemaSearchFilter`, for the zones beyond the first.
    std::string keyAttribute{};
    std::string zoneFilter{};
    // The client's search base, which may name an automount map.
    std::string mapName{};
    bool walkDepths = false;
    // Below 1 there is no limit.
    int maxObjects = 0;
};

// Reads a page when it is needed. Each object comes once.
class SchemaLdapPagedSearchData final : public LdapPagedSearchData2 {
public:
    // Starts `search`, which is the query in the terms of `schema`.
    SchemaLdapPagedSearchData(ExtSchemaPtr schema, unsigned pageSize, SchemaSearch search,
                              ZoneQuery query);
    // Over entries that the caller has found already; nothing is searched.
    SchemaLdapPagedSearchData(ExtSchemaPtr schema, DSObjectType type, int maxObjects,
                              ADObjectList entries);

    ADObject nextObject() override;

private:
    std::string searchBase() const;
    void startSearch();
    // These two return false when there is no further one.
    bool startNextSearch();
    bool moveToNextZone();
    // No object when the search doesn't show the entry.
    ADObject objectOf(const ADObject& entry);

    ExtSchemaPtr m_schema;
    SchemaSearch m_search;
    const ZoneQuery m_query;
    const unsigned m_pageSize = 0;
    // The schema's search that is started next.
    int m_nextIndex = 0;
    bool m_hasMoreSearches = true;
    // The entry whose object could not be fetched, and is tried again by the next call.
    ADObject m_entry{nullptr};
    std::unordered_set<Guid> m_seen;
};

// Reads the whole answer when it is constructed.
class SchemaLdapSearchData final : public LdapPagedSearchData2 {
public:
    SchemaLdapSearchData(ExtSchemaPtr schema, SchemaSearch search, ZoneQuery query);
};

}  // namespace zorv
