// The listings of one client of the name service: all users, all groups, or all entries of a NIS
// map. A session keeps a separate position, called a "level", for each object type, so several
// listings can be open at once.
//
//   SessionData session;
//   for (ADObject user(nullptr); !(user = session.nextItem(DSObjectType_User)).isNull();) ...
//
// A listing returns each object once, and is complete or ends with an exception. Only the automatic
// zone cuts listings short, at its configured limit `auto.schema.search.return.max`. A session is
// not thread-safe. An invalid DSObjectType throws BadDataException.
#pragma once

#include <array>
#include <chrono>
#include <memory>
#include <unordered_set>
#include <vector>

#include "base/directory/deferred_failure.h"
#include "base/directory/paged_search_data.h"
#include "base/zones/hierarchy.h"
#include "base/zones/session_level.h"

namespace zorv {

class SessionData final {
public:
    SessionData() { setAliasSource(); }
    SessionData(const SessionData&) = delete;
    SessionData& operator=(const SessionData&) = delete;

    // Starts or restarts the listing of `type`. With `CacheOps::read`, the listing comes from the
    // cache if `checkCache` allows that. With `CacheOps::store`, a walk over the directory writes
    // the list marker when it reaches its end. `mode` is stored and never interpreted.
    void startLevel(DSObjectType type, uint8_t mode = 1, CacheOps options = defaultOps);
    bool isStarted(DSObjectType type) { return level(type).started; }
    bool isAtEnd(DSObjectType type) { return level(type).atEnd; }
    // Gives access to the level, for a caller that returns a large group in parts and has to set
    // `unfinishedGroup`.
    SessionLevel& level(DSObjectType type) { return walkOf(type).level; }

    // Returns the next object, or a null object at the end. Starts the listing if necessary. Throws
    // when the directory could not be asked, and throws TryAgainException when the cache was
    // emptied during the listing. When only another domain could not be asked, it throws after the
    // last of the other objects; the next call then looks for the missing ones.
    ADObject nextItem(DSObjectType type);
    // Returns the object that `nextItem` returned last.
    ADObject currentItem(DSObjectType type);
    // These make sure that `item` is a user or group with a Unix name. They try `item` itself, or
    // the current object when `item` is null, and then the following objects. They return false
    // when the listing has no more.
    bool currentUser(DSObjectType type, ADObject& item);
    bool currentGroup(ADObject& item);
    // Ends the listing at its current position, without writing the list marker.
    void endList(DSObjectType type);

    // Reads "nss.alias.source".
    void setAliasSource();
    // Maps DSObjectType_Alias to DSObjectType_AliasUser when mail aliases come from the users'
    // attributes. Other types are returned unchanged.
    DSObjectType mapAliasType(DSObjectType type) const;

    // The session also owns the client's open paged searches. `addSearch` returns the slot of the
    // new search. Releasing an empty slot does nothing.
    size_t addSearch(std::unique_ptr<LdapPagedSearchData> search);
    // Returns the search in `slot`, or null when the slot is empty.
    LdapPagedSearchData* search(size_t slot) const;
    void releaseSearch(size_t slot);
    void purgeIdleSearches(std::chrono::seconds idle);

private:
    struct Walk {
        SessionLevel level;
        // For a walk over the directory: the hierarchy at the start of the walk, and the objects
        // that have been returned, since several zones may have data for the same object.
        ZoneHierarchyPtr zones;
        std::unordered_set<Guid> seen;
        // The first failure of another domain than the host's own, thrown after the last object.
        DeferredFailure outage;
        // For a walk over the cache: the list marker's GUID at the start. A different GUID at the
        // end means that the cache was emptied.
        Guid marker;
    };

    Walk& walkOf(DSObjectType type);
    ADObject nextCached(Walk& walk, DSObjectType type);
    ADObject nextInZone(Walk& walk, ExtSchema& schema, DSObjectType type);
    ADObject nextFromZones(Walk& walk, DSObjectType type);
    bool skipToUnixObject(DSObjectType type, ADObject& item, const char* noun);
    size_t findFreeSearchSlot();

    std::array<Walk, DSObjectType_Max + 1> m_walks;
    std::vector<std::unique_ptr<LdapPagedSearchData>> m_searches;
    bool m_aliasesFromUsers = false;
};

}  // namespace zorv
