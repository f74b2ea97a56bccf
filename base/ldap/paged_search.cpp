#include "base/ldap/paged_search.h"

#include <atomic>
#include <exception>

#include "base/foundation/logger.h"

namespace zorv {

static LogCategory logger("base.bind.ldap");

static std::atomic<int> activeSearches;

int getActiveSearchCount() { return activeSearches; }

PagedObjectListImpl::PagedObjectListImpl(std::shared_ptr<Binding> binding, SearchRequest request,
                                         unsigned pageSize)
    : binding(std::move(binding)), request(std::move(request)), pageSize(pageSize) {
    const int count = ++activeSearches;
    LOG(logger, DEBUG, "init: Active searches %d", count);
}

PagedObjectListImpl::~PagedObjectListImpl() {
    if (!cookie.empty() && cookie != CACHE_COOKIE && binding->isConnected()) {
        try {
            binding->doPagedSearch(*this, 0);
        } catch (const std::exception&) {
            // The server forgets the search by itself, a little later.
        }
    }
    const int count = --activeSearches;
    LOG(logger, DEBUG, "destroy: Active searches %d", count);
}

void PagedObjectListImpl::nextPage() {
    // Without a cookie the server would start the search again.
    if (done) return objects.clear();
    binding->doPagedSearch(*this, pageSize);
    ++pageCount;
}

std::string makeSearchKey(const PagedObjectListImpl& search, int page) {
    const SearchRequest& request = search.request;
    const char* scope = request.scope == Scope::base       ? "B"
                        : request.scope == Scope::oneLevel ? "1"
                                                           : "S";
    return request.base + ":" + request.filter + ":" + scope + ":" +
           std::to_string(request.sizeLimit) +
           ":page:" + std::to_string(page == -1 ? search.pageCount : page);
}

}  // namespace zorv
