// How VEDezurBinding searches page by page.

#include <chrono>

#include "base/cache/cached_object_helper.h"
#include "base/cache/no_cache_mode.h"
#include "base/directory/bindings.h"
#include "base/directory/caching_binding.h"
#include "base/directory/machine_ticket.h"
#include "base/directory/outages.h"
#include "base/directory/paging_slots.h"
#include "base/directory/wanted_attributes.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "base/ldap/errors.h"

namespace zorv {

namespace {

LogCategory logger("base.bind.cache");

constexpr int DEFAULT_SLOT_WAIT_MS = 100;
// When more objects than this have left the cache from the first page of a remembered answer, one
// new search is quicker than fetching them one by one.
constexpr size_t MOST_MISSING = 50;

// The key of the one marker that remembers the whole answer. All domains share one index.
std::string markerKey(const VEDezurBinding& binding, const SearchRequest& request) {
    return binding.makeSearchKey(request) + ":page:0";
}

void stopIfShuttingDown() {
    if (isShuttingDown()) throw SystemException("shutting down");
}

bool isBelow(const ADObject& object, const SearchRequest& request) {
    if (request.base.empty() || isExtendedDN(request.base)) return true;
    const std::string dn = request.scope == Scope::oneLevel ? DN::parent(object.dn()) : object.dn();
    return equalNoCase(dn, request.base) ||
           (request.scope == Scope::subtree && lower(dn).ends_with("," + lower(request.base)));
}

// The background job that repeats a paged search whose cached answer has expired.
class BGPagedSearch final : public RandomDelayQueueAble {
public:
    BGPagedSearch(const BindingPtr& binding, unsigned pageSize, SearchRequest request, CacheOps ops)
        : m_binding(binding),
          m_key("pagedSearch:" + markerKey(*binding, request)),
          m_pageSize(pageSize),
          m_request(std::move(request)),
          m_ops(CacheOps::read | CacheOps::store | (ops & CacheOps::unprepared)) {}

    void run() override {
        const BindingPtr binding = m_binding.lock();
        if (binding && !isShuttingDown()) binding->pagedSearch(m_pageSize, m_request, m_ops);
    }
    std::string_view getKey() const override { return m_key; }
    bool allowDeDup() const override { return true; }
    bool keepQueuedDuplicate(Clock::Monotonic) const override { return true; }

private:
    const std::weak_ptr<VEDezurBinding> m_binding;
    const std::string m_key;
    const unsigned m_pageSize;
    const SearchRequest m_request;
    const CacheOps m_ops;
};

}  // namespace

// One call of `pagedSearch` or of `nextPage`.
class VEDezurBinding::PagedSearch final {
public:
    PagedSearch(VEDezurBinding& binding, unsigned pageSize, const SearchRequest& request,
                CacheOps ops)
        : m_binding(binding),
          m_pageSize(std::max(pageSize, 1u)),
          m_request(request),
          m_wanted(request.attributes, request.extendedDNs, ops),
          m_ops(ops),
          m_key(markerKey(binding, request)) {}

    PagedObjectList start(Background background) {
        LOG(logger, DEBUG, "pagedSearch %s attrs %x (useCache=%d, GC=%d)", m_key.c_str(),
            m_wanted.listId(), has(m_ops, CacheOps::read), m_binding.getFlags());
        const ADObject marker = has(m_ops, CacheOps::read) ? m_binding.findMarker(m_key) : nullptr;
        if (marker.isNull() || !cachedAttributesMatch(marker, m_wanted.listId())) {
            LOG(logger, DEBUG, "pagedSearch: search not in cache: %s", m_key.c_str());
            return ask();
        }
        if (missingInFirstPage(marker) > MOST_MISSING) return ask();
        if (!m_binding.m_helper.expired(marker, m_ops) || refreshLater(background))
            return serve(marker);
        LOG(logger, DEBUG, "pagedSearch: ignoring cache, search expired: %s", m_key.c_str());
        try {
            const PagedObjectList fresh = ask();
            if (m_unprepared.empty()) return fresh;
        } catch (const ZORVException& error) {
            if (!isConnectionFailure(error)) throw;
        }
        return serve(marker);
    }

    // Fills `search` with its next page from the cache. An exception leaves `search` unchanged.
    void nextCachedPage(PagedObjectListImpl& search) {
        const size_t count = std::min<size_t>(m_pageSize, search.pendingGuids.size());
        ADObjectList page;
        size_t taken = 0;
        for (; taken < count; ++taken) {
            try {
                if (ADObject object = member(search.pendingGuids[taken]); isUsable(object))
                    page.push_back(std::move(object));
            } catch (const ZORVException& error) {
                // The objects before the failure make a page of their own.
                if (page.empty() || !isOtherDomainsFailure(error)) throw;
                break;
            }
        }
        search.pendingGuids.erase(search.pendingGuids.begin(), search.pendingGuids.begin() + taken);
        search.objects = std::move(page);
        search.done = search.pendingGuids.empty();
    }

    // Prepares the page that has just come from the directory. When the answer is stored, objects
    // whose preparation needs another domain that is down are set aside.
    void admitPage(PagedObjectListImpl& search, CacheOps ops) {
        std::erase_if(search.objects,
                      [&](const ADObject& each) { return m_binding.isForged(each, m_wanted); });
        ADObjectList admitted;
        for (ADObject& object : search.objects) {
            stopIfShuttingDown();
            const Guid guid = object.guid();
            try {
                admit(object, ops);
                admitted.push_back(object);
            } catch (const ZORVException& error) {
                if (!has(ops, CacheOps::store) || NoCacheMode::isSet() ||
                    !isOtherDomainsFailure(error))
                    throw;
                m_unprepared.push_back(guid);
            }
        }
        search.objects = std::move(admitted);
    }

private:
    void admit(ADObject& object, CacheOps ops) {
        const ADObject previous = m_binding.m_cache.fetch(object.guid());
        if (!m_binding.admit(object, previous, m_wanted, ops))
            m_areAllPrepared = false;
        else if (has(ops, CacheOps::store))
            m_binding.storeUnlessPartial(object, previous, m_wanted);
    }

    BindingPtr self() const {
        return std::dynamic_pointer_cast<VEDezurBinding>(m_binding.shared_from_this());
    }

    SearchRequest directoryRequest() const {
        SearchRequest request = m_request;
        request.attributes = m_wanted.names();
        return request;
    }

    // Returns whether a job will read the answer again.
    bool refreshLater(Background background) {
        if (background == Background::no || has(m_ops, CacheOps::refresh)) return false;
        const std::shared_ptr<RunQueue> queue = getRunQueue("bg-SECOND");
        if (!queue) return false;
        try {
            LOG(logger, DEBUG, "starting background pagedSearch update");
            queue->post(
                std::make_shared<BGPagedSearch>(self(), m_pageSize, directoryRequest(), m_ops));
            return true;
        } catch (const EndOfFileException&) {
        } catch (const std::exception& error) {
            LOG(logger, ERROR, "pagedSearch: %s", error.what());
        }
        return false;
    }

    size_t missingInFirstPage(const ADObject& marker) {
        const ADAttribute& listed = marker[PN::ZORV_SEARCHGUIDLIST];
        const size_t count = std::min<size_t>(listed.size(), m_pageSize);
        return std::count_if(listed.begin(), listed.begin() + count, [&](const std::string& key) {
            return m_binding.m_cache.fetch(Guid::fromString(key)).isNull();
        });
    }

    // Returns one object of a remembered answer, and reads it from the directory if the cache has
    // lost it. The result is null or a negative entry when the object no longer belongs to the
    // answer.
    ADObject member(const Guid& key) {
        ADObject cached = m_binding.m_cache.fetch(key);
        // A negative entry from another domain doesn't mean that the member is gone.
        if (!cached.isNull() && cached.isNegative()) cached = m_binding.cachedCopy(key.toDN());
        if (!cached.isNull() && m_wanted.areCoveredBy(cached)) return m_wanted.adapt(cached);
        stopIfShuttingDown();
        const Guid& guid = cached.isNull() ? key : cached.guid();
        const ADObject fresh = m_binding.fetch(
            {guid.toDN(), m_wanted.names(), m_request.filter, m_request.extendedDNs},
            CacheOps::store | (m_ops & CacheOps::unprepared));
        if (!fresh.isNull() && isBelow(fresh, m_request)) return fresh;
        LOG(logger, DEBUG, "Paged search result object(s) flushed, expiring search marker");
        m_binding.m_cache.flush(m_binding.findMarker(m_key));
        return nullptr;
    }

    PagedObjectList newCachedList() {
        auto list = std::make_shared<PagedObjectListImpl>(self(), directoryRequest(), m_pageSize);
        list->cookie = CACHE_COOKIE;
        list->attrHash = m_wanted.listId();
        return list;
    }

    PagedObjectList serve(const ADObject& marker) {
        const PagedObjectList list = newCachedList();
        for (const std::string& key : marker[PN::ZORV_SEARCHGUIDLIST])
            list->pendingGuids.push_back(Guid::fromString(key));
        nextCachedPage(*list);
        return list;
    }

    // Returns a separate connection for this search, so that other look-ups need not wait for its
    // pages. Returns null when "quorad.paged.search.max_conn" such connections are in use.
    std::shared_ptr<ADHealingBinding> pagingBinding() {
        const std::shared_ptr<PagingSlots> slots = m_binding.m_pagingSlots;
        const std::chrono::milliseconds wait(
            Props().getInt(PN::QUORAD_PAGED_SEARCH_WAIT_MS, DEFAULT_SLOT_WAIT_MS));
        auto binding = std::make_unique<ADHealingBinding>(m_binding.getDomain(), m_binding);
        if (!slots->acquire(Deadline::after(wait))) {
            LOG(logger, DEBUG, "ADCB::pagedSearch failed to get semaphore");
            return nullptr;
        }
        return {binding.release(), [slots](ADHealingBinding* ended) {
                    delete ended;
                    slots->release();
                }};
    }

    PagedObjectList readFirstPage() {
        m_binding.ensureConnected();
        getInitCreds({.checkStale = true});
        LOG(logger, DEBUG, "fetching %s", m_key.c_str());
        const std::shared_ptr<ADHealingBinding> own = pagingBinding();
        if (!own) return m_binding.ADHealingBinding::pagedSearch(m_pageSize, directoryRequest());
        try {
            PagedObjectList first = own->pagedSearch(m_pageSize, directoryRequest());
            if (own->getServer() == m_binding.getServer()) return first;
            // Another controller may lack changes that the main binding has already seen, such as
            // the withdrawal of a role whose time a load of the roles has just read.
            LOG(logger, DEBUG, "%s takes no further connection", m_binding.getServer().c_str());
        } catch (const ZORVException& error) {
            if (own->isAvailable()) throw;
            LOG(logger, DEBUG, "No further connection to %s: %s", m_binding.getServer().c_str(),
                error.what());
        }
        // The standing connection may still work. If it doesn't, this search shows that.
        return m_binding.ADHealingBinding::pagedSearch(m_pageSize, directoryRequest());
    }

    PagedObjectList ask() {
        const bool stores = has(m_ops, CacheOps::store) && !NoCacheMode::isSet();
        PagedObjectList live;
        try {
            live = readFirstPage();
        } catch (const LDAPNoSuchObjectException&) {
            // The base is gone, and the remembered answer with it.
            if (stores) m_binding.m_cache.flush(m_binding.findMarker(m_key));
            throw;
        }
        live->attrHash = m_wanted.listId();
        admitPage(*live, m_ops);
        return stores ? storeAll(*live) : live;
    }

    PagedObjectList storeAll(PagedObjectListImpl& live) {
        const PagedObjectList list = newCachedList();
        list->objects = live.objects;
        GuidList members;
        for (;; live.nextPage(), admitPage(live, m_ops)) {
            for (const ADObject& object : live.objects) members.push_back(cacheKey(object));
            if (live.done) break;
            stopIfShuttingDown();
        }
        if (m_areAllPrepared && m_unprepared.empty())
            m_binding.storeMarker(m_key, members, m_wanted.listId());
        list->pendingGuids.assign(members.begin() + list->objects.size(), members.end());
        // These are tried once more at the end, which tells the caller what the answer lacks.
        list->pendingGuids.insert(list->pendingGuids.end(), m_unprepared.begin(),
                                  m_unprepared.end());
        list->done = list->pendingGuids.empty();
        return list;
    }

    VEDezurBinding& m_binding;
    const unsigned m_pageSize;
    const SearchRequest& m_request;
    const WantedAttributes m_wanted;
    const CacheOps m_ops;
    const std::string m_key;
    // An answer is remembered only when all of its objects could be prepared.
    bool m_areAllPrepared = true;
    GuidList m_unprepared;
};

PagedObjectList VEDezurBinding::pagedSearch(unsigned pageSize, const SearchRequest& request) {
    return pagedSearch(pageSize, request, defaultOps);
}

PagedObjectList VEDezurBinding::pagedSearch(unsigned pageSize, const SearchRequest& request,
                                            CacheOps ops, Background background) {
    return PagedSearch(*this, pageSize, request, ops).start(background);
}

void VEDezurBinding::nextPage(PagedObjectListImpl& search, CacheOps ops) {
    const bool isCached = search.cookie == CACHE_COOKIE;
    LOG(logger, DEBUG, "nextPage %s (page %d) (useCache=%d, GC=%d) attrs = %x",
        makeSearchKey(search.request).c_str(), search.pageCount + 1, isCached, getFlags(),
        search.attrHash);
    // The request has all of its attributes already.
    ops = without(ops, CacheOps::allAttributes);
    if (search.done) return search.objects.clear();
    PagedSearch step(*this, search.pageSize, search.request, ops);
    if (isCached) {
        step.nextCachedPage(search);
        ++search.pageCount;
        return;
    }
    search.nextPage();
    try {
        step.admitPage(search, without(ops, CacheOps::store));
    } catch (...) {
        // The server has moved past this page, so the search can't go on without a gap.
        search.objects.clear();
        search.done = false;
        search.cookie = "lost";
        search.connection = 0;
        throw;
    }
}

void VEDezurBinding::doPagedSearch(PagedObjectListImpl& search, unsigned pageSize) {
    if (search.cookie != CACHE_COOKIE) return ADHealingBinding::doPagedSearch(search, pageSize);
    PagedSearch(*this, pageSize, search.request, defaultOps).nextCachedPage(search);
}

void VEDezurBinding::flushAllMarkers(const PagedObjectListImpl& search) {
    m_cache.flush(findMarker(markerKey(*this, search.request)));
}

}  // namespace zorv
