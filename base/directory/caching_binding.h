// The binding through which the agent reads the directory. It answers from the object cache while
// the copy there is fresh or the directory is out of reach, and stores what it reads.
//
// A read returns the complete answer or throws. A null object or an empty list means that the
// directory has answered "not found", now or earlier; with `CacheOps::cacheOnly` it may also mean
// "not cached". Every returned object is the caller's own copy.
//
// Reading an object prepares it, which may look up other objects, so hold no lock during any of
// these calls.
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

// The category of a negative entry that records "no such object" for a DN, a GUID or a SID.
inline constexpr char NOT_FOUND_CATEGORY[] = "NotFound";

// Whether `ops` forbids asking the directory. This is never so while the cache is switched off.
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

    // Returns `gcCache` for a binding to a global catalog, else `dcCache`.
    ZorvCache& cache() const { return m_cache; }

    // Return the object at a DN, "<GUID=...>" or "<SID=...>", or null when there is none. A
    // referral is thrown as an LDAPException. The cache is asked only when the filter is
    // ANY_OBJECT.
    ADObject fetch(const FetchRequest& request) override;
    ADObject fetch(const FetchRequest& request, CacheOps ops);
    ADObject fetch(std::string_view dn, const AttributeList& attributes, CacheOps ops,
                   ExtendedDN extendedDNs = ExtendedDN::strip);
    // Reads all values of the attribute `name` into `object`, even when they are too many for one
    // answer. If `object` has expired, it is replaced by the current copy. Throws
    // LDAPNoSuchObjectException when the object has been deleted.
    void getAttributeValues(ADObject& object, const std::string& name, ExtendedDN extendedDNs,
                            CacheOps ops);

    // Return all objects that match. Throw LDAPNoSuchObjectException when the search base doesn't
    // exist.
    ADObjectList search(const SearchRequest& request) override;
    ADObjectList search(const SearchRequest& request, CacheOps ops);
    // Searches the whole domain for objects of the category whose `attribute` has the value `name`.
    // When `attributes` is null, the category's attribute list is read.
    ADObjectList searchByName(std::string_view category, std::string_view attribute,
                              std::string_view name, CacheOps ops, const AttrList& attributes = {});
    // Like `searchByName`, but returns the only match; null when there is none or more than one.
    ADObject fetchByName(std::string_view category, std::string_view attribute,
                         std::string_view name, UnixOnly unixOnly, CacheOps ops,
                         const AttrList& attributes = {});

    // Start a paged search. The result holds the first page in `objects`; call `nextPage` until it
    // is `done`. A page before the last may be empty. With `CacheOps::store` the whole answer is
    // read at once, and the later pages come from the cache. Throw SystemException when the agent
    // shuts down.
    PagedObjectList pagedSearch(unsigned pageSize, const SearchRequest& request) override;
    PagedObjectList pagedSearch(unsigned pageSize, const SearchRequest& request, CacheOps ops,
                                Background background = Background::no);
    // Replaces the page in `search.objects` by the next one. When that can't be read, it throws and
    // doesn't set `done`.
    void nextPage(PagedObjectListImpl& search, CacheOps ops);
    void doPagedSearch(PagedObjectListImpl& search, unsigned pageSize) override;

    // These change the directory, and then remove or expire the cached copies that the change has
    // made wrong.
    void add(const ADObject& object) override;
    void rename(const ADObject& object, const std::string& newName) override;
    void update(const ADObject& object, Modification modification) override;
    void remove(const ADObject& object, TreeDelete treeDelete) override;
    void move(const ADObject& object, const std::string& newParent) override;

    // Returns a new negative entry, which records "not found", without storing it. The entry gets a
    // random GUID when `guid` is null, and a made-up DN when `dn` names no domain.
    ADObject negativeObject(std::string_view dn, const Guid& guid, std::string_view category) const;
    // Stores and returns a negative entry which records that no object of the category has `value`
    // in `attribute`. Call it only after the directory has answered "not found". In disconnected
    // mode it stores nothing and returns a null object.
    ADObject storeNegative(std::string_view category, std::string_view attribute,
                           std::string_view value);

    // Returns the key of the marker that remembers the answer of this search.
    std::string makeSearchKey(const SearchRequest& request) const;
    // Returns a new marker for the search key `key`, without storing it. When `guid` is null, the
    // marker gets the GUID that the search index has for the key.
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

    // Whether the object, which has just come from the directory, only passes for an account or
    // group that it is not. It then counts as not found.
    bool isForged(const ADObject& object, const WantedAttributes& wanted);
    // Prepares an object that has just come from the directory; `previous` is its cached copy. Only
    // a prepared object may be stored. When the preparation fails, an account or group that is
    // cached stays known: `fresh` becomes its cached copy, with the account state that the
    // directory has just given, and the result is false. Without such a copy the exception is
    // passed on.
    bool admit(ADObject& fresh, const ADObject& previous, const WantedAttributes& wanted,
               CacheOps ops);
    // Like `admit`, for a `fresh` that records which attributes it was read with.
    bool prepareOrKeep(ADObject& fresh, const ADObject& previous, const WantedAttributes& wanted,
                       CacheOps ops);
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops);
    // Stores a prepared object, unless its cached copy `previous` is the whole copy of an account
    // or group, and `fresh` was read with fewer attributes: during an outage the cached copy is the
    // answer, and must not lack, say, the account's flags. Returns whether it was stored.
    bool storeUnlessPartial(const ADObject& fresh, const ADObject& previous,
                            const WantedAttributes& wanted);
    // Lets the next read of a cached object ask the directory. The copy keeps its local attributes.
    void expire(const ADObject& cached);
    // To be called when the directory has not given a cached object under the name that led to it.
    // An account or group may only have another name now, so it is read again by its GUID, and
    // keeps its local attributes. Any other object is removed from the cache.
    void readAgain(const ADObject& cached);
    // The cached copy for a DN, "<GUID=...>" or "<SID=...>", which may be a negative entry.
    ADObject cachedCopy(std::string_view dn);
    ADObject cachedUserByName(std::string_view attribute, std::string_view name);
    // Stores a negative entry for `dn`. It replaces `cached`, which may be null.
    void storeNotFound(std::string_view dn, const ADObject& cached, unsigned listId);
    bool renewForValues(ADObject& object, const std::string& name, CacheOps ops);
    void readAttributeValues(const ADObject& object, const std::string& name,
                             ExtendedDN extendedDNs, CacheOps ops);

    // Returns the cached marker for a search key, or null.
    ADObject findMarker(std::string_view key);
    void storeMarker(std::string_view key, const GuidList& members, unsigned listId);

    template <class Change>
    void logFailureOf(const char* name, const Change& change);
    // Removes the object from the cache, by its GUID and by its DN.
    void forget(const ADObject& object);
    // Returns the last part of made-up DNs: "DC=$" for a global catalog, else the domain's DN.
    std::string suffix() const;

    CachedObjectHelper& m_helper;
    ZorvCache& m_cache;
    const std::shared_ptr<PagingSlots> m_pagingSlots;
};

using BindingPtr = std::shared_ptr<VEDezurBinding>;

}  // namespace zorv
