// Searches that are read page by page, for answers of any size:
//
//   const auto users = binding->pagedSearch(500, {.filter = "(objectClass=user)"});
//   for (;; users->nextPage()) {
//       for (const ADObject& user : users->objects) ...
//       if (users->done) break;
//   }
#pragma once

#include <deque>
#include <limits>
#include <memory>
#include <string>

#include "base/foundation/guid.h"
#include "base/ldap/binding.h"

namespace zorv {

// Stands in a search's cookie when its pages come from the object cache.
inline constexpr char CACHE_COOKIE[] = "zorvCacheCookie";

struct SearchProgress {
    // There is no further page.
    bool done = false;
    // Where the server goes on. Empty before the first page and after the last one.
    std::string cookie;
    // The connection that this holds for. On another one it may stand for another search.
    uint64_t connection = 0;
    // The server's guess at the size of the whole answer; 0 when it makes none.
    int estimate = 0;
    // How many objects have come so far.
    size_t received = 0;
    // The server has refused larger pages.
    unsigned largestPage = std::numeric_limits<int>::max();
};

// One such search. One thread at a time uses it. Letting go of it ends the search on the server.
class PagedObjectListImpl final : public SearchProgress {
public:
    PagedObjectListImpl(std::shared_ptr<Binding> binding, SearchRequest request, unsigned pageSize);
    ~PagedObjectListImpl();
    PagedObjectListImpl(const PagedObjectListImpl&) = delete;
    PagedObjectListImpl& operator=(const PagedObjectListImpl&) = delete;

    // Replaces `objects`; there are none behind the last page. After an exception the page before
    // is still there.
    void nextPage();

    // Fetches the pages.
    std::shared_ptr<Binding> binding;
    const SearchRequest request;
    const unsigned pageSize;

    // The current page.
    ADObjectList objects;
    // How often `nextPage` has been called.
    int pageCount = 0;

    // What the object cache remembers of a search that it serves: which attributes it asked for,
    // and what is still to be delivered.
    unsigned attrHash = 0;
    std::deque<Guid> pendingGuids;
};

// How many of them there are in this process.
int getActiveSearchCount();

// The text under which a page is remembered; -1 is the current one.
std::string makeSearchKey(const PagedObjectListImpl& search, int page = -1);

}  // namespace zorv
