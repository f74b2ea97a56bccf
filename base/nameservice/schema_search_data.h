// Iterators over the results of a client's search in a zone. They go through all of the schema's
// domains or containers and, on request, continue in the parent zones. They throw when a controller
// or a zone cannot be read, so an interrupted search never looks complete. When only another domain
// than the host's own can't be asked, they go on with the other results, and throw in place of the
// null object at the end.
#pragma once

#include <string>
#include <unordered_set>

#include "base/directory/deferred_failure.h"
#include "base/directory/paged_search_data.h"
#include "base/zones/ext_schema.h"

namespace zorv {

// A search in the form in which the client sent it.
struct ZoneQuery {
    // The `attribute` and `filter` arguments with which `transformSchemaSearchFilter` is called for
    // each parent zone.
    std::string keyAttribute{};
    std::string zoneFilter{};
    // The client's search base, which may name an automount map.
    std::string mapName{};
    // True when the search continues in the parent zones.
    bool walkDepths = false;
    // The most objects to return. A value below 1 means no limit.
    int maxObjects = 0;
};

// Fetches the results page by page, and returns each object only once.
class SchemaLdapPagedSearchData final : public LdapPagedSearchData2 {
public:
    // Starts `search`, which is `query` as `schema` has translated it.
    SchemaLdapPagedSearchData(ExtSchemaPtr schema, unsigned pageSize, SchemaSearch search,
                              ZoneQuery query);
    // Iterates over `entries`, which the caller has already found. No search is sent.
    SchemaLdapPagedSearchData(ExtSchemaPtr schema, DSObjectType type, int maxObjects,
                              ADObjectList entries);

    ADObject nextObject() override;

private:
    std::string searchBase() const;
    void startSearch();
    // Returns the next entry of the current search, or a null object at its end.
    ADObject nextEntry();
    // These two return false when there is no further search or zone.
    bool startNextSearch();
    bool moveToNextZone();
    // Returns whether `object` has the id or name that the current entry was found by. A nearer
    // zone may have given it another.
    bool hasSoughtIdentity(const ADObject& object) const;
    // Returns the object that `entry` stands for, or a null object when it is left out of the
    // results.
    ADObject objectOf(const ADObject& entry);

    ExtSchemaPtr m_schema;
    SchemaSearch m_search;
    const ZoneQuery m_query;
    const unsigned m_pageSize = 0;
    // The index of the schema's next search.
    int m_nextIndex = 0;
    bool m_hasMoreSearches = true;
    // The failure of another domain, whose results are missing.
    DeferredFailure m_outage;
    // The current entry. It stays set when fetching its object throws, so that the next call
    // retries it.
    ADObject m_entry{nullptr};
    std::unordered_set<Guid> m_seen;
};

// Fetches all results in its constructor.
class SchemaLdapSearchData final : public LdapPagedSearchData2 {
public:
    SchemaLdapSearchData(ExtSchemaPtr schema, SchemaSearch search, ZoneQuery query);

    ADObject nextObject() override;

private:
    struct Results {
        ADObjectList objects;
        DeferredFailure outage;
    };
    static Results collect(SchemaLdapPagedSearchData&& search);
    explicit SchemaLdapSearchData(Results&& results);

    const DeferredFailure m_outage;
};

}  // namespace zorv
