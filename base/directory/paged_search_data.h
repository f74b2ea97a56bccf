// Walks over the answer of a paged search without holding it whole. One thread at a time uses an
// iterator. When a page can't be had it throws; it never just ends.
//
//   LdapPagedSearchData2 roles(500, binding, {.filter = "(objectClass=msDS-AzRole)"}, defaultOps);
//   for (ADObject role = roles.nextObject(); !role.isNull(); role = roles.nextObject()) ...
#pragma once

#include <cstddef>

#include "base/directory/caching_binding.h"
#include "safe/clock.h"

namespace zorv {

// Page by page.
class LdapPagedSearchData {
public:
    // Starts the search. An expired answer may be served while it is refreshed in the background,
    // unless `ops` has `refresh`.
    LdapPagedSearchData(unsigned pageSize, BindingPtr binding, const SearchRequest& request,
                        CacheOps ops);
    // Over objects that the caller has already.
    explicit LdapPagedSearchData(ADObjectList objects);
    virtual ~LdapPagedSearchData() = default;
    LdapPagedSearchData(const LdapPagedSearchData&) = delete;
    LdapPagedSearchData& operator=(const LdapPagedSearchData&) = delete;

    // The next page that has objects; empty at the end.
    ADObjectList takePage();
    // When the iterator was made or last asked.
    Clock::Monotonic lastUsed() const { return m_lastUsed; }

protected:
    void start(unsigned pageSize, BindingPtr binding, const SearchRequest& request, CacheOps ops);
    void touch() { m_lastUsed = monotonicNow(); }

private:
    BindingPtr m_binding;
    // Null when there is no further page.
    PagedObjectList m_search;
    // The page that has not been taken yet.
    ADObjectList m_page;
    CacheOps m_ops = defaultOps;
    Clock::Monotonic m_lastUsed = monotonicNow();
};

// Object by object.
class LdapPagedSearchData2 : public LdapPagedSearchData {
public:
    using LdapPagedSearchData::LdapPagedSearchData;

    // A null object at the end.
    virtual ADObject nextObject();
    // Gives up the search so far and starts another.
    void restartSearch(unsigned pageSize, BindingPtr binding, const SearchRequest& request,
                       CacheOps ops);

private:
    ADObjectList m_objects;
    size_t m_next = 0;
};

// The whole answer of a paged search.
ADObjectList searchAllPages(const BindingPtr& binding, const SearchRequest& request, CacheOps ops);

// The page size that "quorad.paged.search.max" sets; 100 by default.
unsigned configuredPageSize();

// All objects below `base` in the forest that match the filter: from the global catalog or, when
// none can be reached, from the joined domain alone.
ADObjectList searchGCorDC(const std::string& filter, const std::string& base,
                          const AttributeList& gcAttributes, const AttributeList& dcAttributes,
                          CacheOps ops);

}  // namespace zorv
