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

// The cookie of a search whose pages come from the object cache.
inline constexpr char CACHE_COOKIE[] = "zorvCacheCookie";

struct SearchProgress {
    // Whether the last page has been fetched.
    bool done = false;
    // The server's paging cookie. It is empty before the first page and after the last one.
    std::string cookie;
    // The id of the connection that the cookie belongs to. On another connection the same cookie
    // may stand for another search.
    uint64_t connection = 0;
    // The server's guess at the size of the whole answer; 0 when it makes none.
    int estimate = 0;
    // How many objects have come so far.
    size_t received = 0;
    // The largest page size to ask for. It is halved whenever the server refuses a page as too
    // large.
    unsigned largestPage = std::numeric_limits<int>::max();
};

// One paged search. One thread at a time may use it. The destructor ends the search on the server.
class PagedObjectListImpl final : public SearchProgress {
public:
    PagedObjectListImpl(std::shared_ptr<Binding> binding, SearchRequest request, unsigned pageSize);
    ~PagedObjectListImpl();
    PagedObjectListImpl(const PagedObjectListImpl&) = delete;
    PagedObjectListImpl& operator=(const PagedObjectListImpl&) = delete;

    // Replaces `objects` with the next page, or empties it after the last page. After an exception
    // the previous page is still there.
    void nextPage();

    // The binding that fetches the pages.
    std::shared_ptr<Binding> binding;
    const SearchRequest request;
    const unsigned pageSize;

    // The current page.
    ADObjectList objects;
    // How often `nextPage` has been called.
    int pageCount = 0;

    // State of a search that the object cache serves: a hash of the requested attributes, and the
    // GUIDs of the objects that are still to be delivered.
    unsigned attrHash = 0;
    std::deque<Guid> pendingGuids;
};

// How many paged searches exist in this process.
int getActiveSearchCount();

// The key under which the object cache stores a page of the search; -1 means the current page.
std::string makeSearchKey(const PagedObjectListImpl& search, int page = -1);

}  // namespace zorv
