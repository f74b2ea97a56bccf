// Iterators that walk over the answer of a paged search without holding all of it in memory. Only
// one thread at a time may use an iterator. When a page can't be read the iterator throws, so a
// failure never looks like the end.
//
//   LdapPagedSearchData2 roles(500, binding, {.filter = "(objectClass=msDS-AzRole)"}, defaultOps);
//   for (ADObject role = roles.nextObject(); !role.isNull(); role = roles.nextObject()) ...
#pragma once

#include <cstddef>

#include "base/directory/caching_binding.h"
#include "safe/clock.h"

namespace zorv {

// An iterator that returns one page at a time.
class LdapPagedSearchData {
public:
    // Starts the search. An expired answer may be served while it is refreshed in the background,
    // unless `ops` has `refresh`.
    LdapPagedSearchData(unsigned pageSize, BindingPtr binding, const SearchRequest& request,
                        CacheOps ops);
    // Iterates over `objects` without any search.
    explicit LdapPagedSearchData(ADObjectList objects);
    virtual ~LdapPagedSearchData() = default;
    LdapPagedSearchData(const LdapPagedSearchData&) = delete;
    LdapPagedSearchData& operator=(const LdapPagedSearchData&) = delete;

    // Returns the next page that is not empty, or an empty list at the end.
    ADObjectList takePage();
    // The time at which the iterator was created or last used.
    Clock::Monotonic lastUsed() const { return m_lastUsed; }

protected:
    void start(unsigned pageSize, BindingPtr binding, const SearchRequest& request, CacheOps ops);
    void touch() { m_lastUsed = monotonicNow(); }

private:
    BindingPtr m_binding;
    // The open search; null when there is no further page.
    PagedObjectList m_search;
    // The page that has not been taken yet.
    ADObjectList m_page;
    CacheOps m_ops = defaultOps;
    Clock::Monotonic m_lastUsed = monotonicNow();
};

// An iterator that returns one object at a time.
class LdapPagedSearchData2 : public LdapPagedSearchData {
public:
    using LdapPagedSearchData::LdapPagedSearchData;

    // Returns the next object, or a null object at the end.
    virtual ADObject nextObject();
    // Abandons the current search and starts a new one.
    void restartSearch(unsigned pageSize, BindingPtr binding, const SearchRequest& request,
                       CacheOps ops);

private:
    ADObjectList m_objects;
    size_t m_next = 0;
};

// Runs a paged search and returns the objects of all pages.
ADObjectList searchAllPages(const BindingPtr& binding, const SearchRequest& request, CacheOps ops);

// The page size that "quorad.paged.search.max" sets; 100 by default.
unsigned configuredPageSize();

// Returns the objects below `base` that match the filter. Searches the whole forest through the
// global catalog, or only the joined domain when no global catalog can be reached.
ADObjectList searchGCorDC(const std::string& filter, const std::string& base,
                          const AttributeList& gcAttributes, const AttributeList& dcAttributes,
                          CacheOps ops);

}  // namespace zorv
