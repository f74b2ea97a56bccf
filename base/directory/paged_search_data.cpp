/*
 * Runs paged LDAP searches, either one page or object at a time or gathered into one list. The
 * iterator opens its search in start(), which already brings the first page, and takePage() asks
 * the binding for another only when that page has been handed out. nextObject() keeps a page of
 * its own and calls takePage() when it is used up. The free functions use the same binding calls
 * without an iterator, and searchGCorDC() chooses which server to ask.
 */
#include "base/directory/paged_search_data.h"

#include <iterator>
#include <utility>

#include "base/directory/bindings.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/ldap/errors.h"

namespace zorv {

static LogCategory logger("base.adagent");

LdapPagedSearchData::LdapPagedSearchData(unsigned pageSize, BindingPtr binding,
                                         const SearchRequest& request, CacheOps ops) {
    start(pageSize, std::move(binding), request, ops);
}

LdapPagedSearchData::LdapPagedSearchData(ADObjectList objects) : m_page(std::move(objects)) {}

void LdapPagedSearchData::start(unsigned pageSize, BindingPtr binding, const SearchRequest& request,
                                CacheOps ops) {
    m_search.reset();
    m_page.clear();
    m_search = binding->pagedSearch(pageSize, request, ops, Background::yes);
    // Emptying the list in the search object means that takePage() can later tell a new page from
    // one already handed out.
    m_page = std::exchange(m_search->objects, {});
    m_binding = std::move(binding);
    m_ops = ops;
    touch();
}

ADObjectList LdapPagedSearchData::takePage() {
    touch();
    // An empty list means the end to callers, so empty pages are skipped here. Pages of 0, 0 and 3
    // objects give one call that returns 3.
    while (m_page.empty() && m_search && !m_search->done) {
        m_binding->nextPage(*m_search, m_ops);
        m_page = std::exchange(m_search->objects, {});
    }
    // An open search keeps a connection, and keeps the bindings from moving to other controllers.
    if (m_search && m_search->done) m_search.reset();
    return std::exchange(m_page, {});
}

ADObject LdapPagedSearchData2::nextObject() {
    touch();
    // Also true before the first page, when both are 0.
    if (m_next == m_objects.size()) {
        m_objects = takePage();
        m_next = 0;
    }
    return m_objects.empty() ? nullptr : std::move(m_objects[m_next++]);
}

void LdapPagedSearchData2::restartSearch(unsigned pageSize, BindingPtr binding,
                                         const SearchRequest& request, CacheOps ops) {
    m_objects.clear();
    m_next = 0;
    start(pageSize, std::move(binding), request, ops);
}

unsigned configuredPageSize() {
    constexpr unsigned DEFAULT_PAGE_SIZE = 100;
    const int size = Props().getInt(PN::QUORAD_PAGED_SEARCH_MAX, DEFAULT_PAGE_SIZE);
    return size > 0 ? size : DEFAULT_PAGE_SIZE;
}

ADObjectList searchAllPages(const BindingPtr& binding, const SearchRequest& request, CacheOps ops) {
    ADObjectList found;
    const PagedObjectList search = binding->pagedSearch(configuredPageSize(), request, ops);
    for (;; binding->nextPage(*search, ops)) {
        // The page is collected before `done` is tested, as the last page can hold objects too.
        std::ranges::move(search->objects, std::back_inserter(found));
        if (search->done) return found;
    }
}

ADObjectList searchGCorDC(const std::string& filter, const std::string& base,
                          const AttributeList& gcAttributes, const AttributeList& dcAttributes,
                          CacheOps ops) {
    const auto searchWith = [&](const BindingPtr& binding, const AttributeList& attributes) {
        return searchAllPages(binding, {.filter = filter, .base = base, .attributes = attributes},
                              ops);
    };
    try {
        if (const BindingPtr catalog = openCatalog()) return searchWith(catalog, gcAttributes);
    } catch (const ZORVException& error) {
        // Other errors would probably recur on a controller, so they reach the caller. Pages
        // already read from the catalog are dropped with the list in searchAllPages(), so the two
        // answers never mix.
        if (!isConnectionFailure(error)) throw;
        LOG(logger, INFO, "GC down, try DC for %s", filter.c_str());
    }
    return searchWith(dcBinding(), dcAttributes);
}

}  // namespace zorv
