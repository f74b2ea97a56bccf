// The binding through which the agent reads the directory. It answers from the object cache while
// the copy there is fresh or the directory is out of reach, and stores what it reads.
//
// An answer is whole or an exception. A null object or an empty list means that the directory has
// said so, now or earlier, unless the caller passed `CacheOps::cacheOnly`. Every object that is
// returned belongs to the caller alone.
//
// Reading an object prepares it, which may look up others: hold no lock over any of these calls.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/cache/attribute_lists.h"
#include "base/cache/cache_ops.h"
#include "base/cache/zorv_cache.h"
#include "base/directory/healing_binding.h"
#include "base/ldap/paged_search.h"

namespace zorv {

class CachedObjectHelper;
class PagingSlots;
class WantedAttributes;

// The category of the negative entry for a DN, a GUID or a SID at which the directory has nothing.
inline constexpr char NOT_FOUND_CATEGORY[] = "NotFound";

// Whether the look-up must not ask the directory.
bool isCacheOnly(CacheOps ops);

// Whether only objects that have a Unix name in the zone count.
enum class UnixOnly : bool { no, yes };
// Whether an expired answer may be served while a job on the queue "bg-SECOND" reads the new one.
enum class Background : bool { no, yes };

// Must be owned by a shared_ptr. Operations that take no CacheOps use `defaultOps`.
class VEDezurBinding final : public ADHealingBinding {
public:
    VEDezurBinding(const ADTarget& target, const std::string& ccacheName,
                   KerberosContextPtr context);

    // The cache of global catalogs for a binding to one, or else that of controllers.
    ZorvCache& cache() const { return m_cache; }

    // The object at a DN, "<GUID=...>" or "<SID=...>"; null when there is none. A referral is
    // thrown. With another filter than ANY_OBJECT the cache is not asked.
    ADObject fetch(const FetchRequest& request) override;
    ADObject fetch(const FetchRequest& request, CacheOps ops);
    ADObject fetch(std::string_view dn, const AttributeList& attributes, CacheOps ops,
                   ExtendedDN extendedDNs = ExtendedDN::strip);
    // Gives the object all values of an attribute that may be too large for one answer. When the
    // object has expired, `object` is replaced by the current copy. Throws
    // LDAPNoSuchObjectException when it has been deleted.
    void getAttributeValues(ADObject& object, const std::string& name, ExtendedDN extendedDNs,
                            CacheOps ops);

    // Throws LDAPNoSuchObjectException when the base doesn't exist.
    ADObjectList search(const SearchRequest& request) override;
    ADObjectList search(const SearchRequest& request, CacheOps ops);
    // The objects of the category in the whole domain whose `attribute` is `name`. Null
    // `attributes` are those of the category.
    ADObjectList searchByName(std::string_view category, std::string_view attribute,
                              std::string_view name, CacheOps ops, const AttrList& attributes = {});
    // The one such object; null when there are none or several.
    ADObject fetchByName(std::string_view category, std::string_view attribute,
                         std::string_view name, UnixOnly unixOnly, CacheOps ops,
                         const AttrList& attributes = {});

    // Starts a search whose first page is in `objects`; `nextPage` gives the others until `done`. A
    // page may be empty before the end. With `CacheOps::store` the whole answer is read at once,
    // and the later pages come from the cache. Throws SystemException when the agent shuts down.
    PagedObjectList pagedSearch(unsigned pageSize, const SearchRequest& request) override;
    PagedObjectList pagedSearch(unsigned pageSize, const SearchRequest& request, CacheOps ops,
                                Background background = Background::no);
    // Replaces the page. Throws when the next one can't be had; the search is not `done` then.
    void nextPage(PagedObjectListImpl& search, CacheOps ops);
    void doPagedSearch(PagedObjectListImpl& search, unsigned pageSize) override;

    // These change the directory and then take what has become wrong out of the cache.
    void add(const ADObject& object) override;
    void rename(const ADObject& object, const std::string& newName) override;
    void update(const ADObject& object, Modification modification) override;
    void remove(const ADObject& object, TreeDelete treeDelete) override;
    void move(const ADObject& object, const std::string& newParent) override;

    // A new object, not stored, that says "not found". It gets a random GUID for a null one, and a
    // made-up DN when `dn` names no domain.
    ADObject negativeObject(std::string_view dn, const Guid& guid, std::string_view category) const;
    // Stores and returns the entry that says that no object of the category has this value. Call it
    // only when the directory has said so. In disconnected mode it returns a null object.
    ADObject storeNegative(std::string_view category, std::string_view attribute,
                           std::string_view value);

    // The key under which the answer of a search is remembered.
    std::string makeSearchKey(const SearchRequest& request) const;
    // A new marker, not stored, for a search key. A null `guid` stands for the key's GUID.
    ADObject markerObject(const Guid& guid, std::string_view name, std::string_view key) const;
    // Forgets the answer of a paged search. Its objects stay in the cache.
    void flushAllMarkers(const PagedObjectListImpl& search);

private:
    class Fetch;
    class Search;
    class PagedSearch;

    void beforeConnect() override;
    void afterReconnect() override;
    void connectFailed(const std::exception& error) override;

    // Prepares an object that has just come from the directory; `previous` is its cached copy.
    void admit(ADObject& fresh, const ADObject& previous, const WantedAttributes& wanted,
               CacheOps ops);
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops);
    // The cached copy for a DN, "<GUID=...>" or "<SID=...>", which may be a negative entry.
    ADObject cachedCopy(std::string_view dn);
    ADObject cachedUserByName(std::string_view attribute, std::string_view name);
    // Stores that the directory has nothing at `dn`, in place of `cached`, which may be null.
    void storeNotFound(std::string_view dn, const ADObject& cached, unsigned listId);
    bool renewForValues(ADObject& object, const std::string& name, CacheOps ops);
    void readAttributeValues(const ADObject& object, const std::string& name,
                             ExtendedDN extendedDNs, CacheOps ops);

    // Null when the cache has none for the key.
    ADObject findMarker(std::string_view key);
    void storeMarker(std::string_view key, const GuidList& members, unsigned listId);

    template <class Change>
    void logFailureOf(const char* name, const Change& change);
    // Takes the object out of the cache, whether the caller knows its GUID or only its DN.
    void forget(const ADObject& object);
    // "DC=$" for a global catalog, or else the domain's DN.
    std::string suffix() const;

    CachedObjectHelper& m_helper;
    ZorvCache& m_cache;
    const std::shared_ptr<PagingSlots> m_pagingSlots;
};

using BindingPtr = std::shared_ptr<VEDezurBinding>;

}  // namespace zorv
