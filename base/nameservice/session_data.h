// The listings of one client of the name service: all users, all groups, all entries of a NIS map.
// A session walks each type on its own "level", so several listings can be open at once.
//
//   SessionData session;
//   for (ADObject user(nullptr); !(user = session.nextItem(DSObjectType_User)).isNull();) ...
//
// A listing has each object once, and is complete or ends with an exception. One thread at a time
// uses a session. A type that is no DSObjectType throws BadDataException.
#pragma once

#include <array>
#include <chrono>
#include <memory>
#include <unordered_set>
#include <vector>

#include "base/directory/paged_search_data.h"
#include "base/zones/hierarchy.h"
#include "base/zones/session_level.h"

namespace zorv {

class SessionData final {
public:
    SessionData() { setAliasSource(); }
    SessionData(const SessionData&) = delete;
    SessionData& operator=(const SessionData&) = delete;

    // Starts the listing, or starts it again. With `CacheOps::read` it comes from the cache where
    // `checkCache` allows that. With `CacheOps::store`, a walk over the directory that reaches its
    // end writes the list's marker. `mode` is only stored.
    void startLevel(DSObjectType type, uint8_t mode = 1, CacheOps options = defaultOps);
    bool isStarted(DSObjectType type) { return level(type).started; }
    bool isAtEnd(DSObjectType type) { return level(type).atEnd; }
    // For a caller that hands out a large group in parts, and so sets `unfinishedGroup`.
    SessionLevel& level(DSObjectType type) { return walkOf(type).level; }

    // The next object, or no object at the end. Starts the level when nobody has. Throws when the
    // directory could not be asked, and TryAgainException when the cache was emptied on the way.
    ADObject nextItem(DSObjectType type);
    // The object that `nextItem` gave last.
    ADObject currentItem(DSObjectType type);
    // These leave a Unix user or group in `item`: the one that it holds, else the current one, else
    // the next one. They return false when the listing has no more.
    bool currentUser(DSObjectType type, ADObject& item);
    bool currentGroup(ADObject& item);
    // Ends the listing wherever it stands.
    void endList(DSObjectType type);

    // Reads "nss.alias.source".
    void setAliasSource();
    // DSObjectType_AliasUser for DSObjectType_Alias when mail aliases come from the users'
    // attributes; else `type`.
    DSObjectType mapAliasType(DSObjectType type) const;

    // The client's open searches, by slot. Releasing a slot that has no search does nothing.
    size_t addSearch(std::unique_ptr<LdapPagedSearchData> search);
    // Null when the slot has none.
    LdapPagedSearchData* search(size_t slot) const;
    void releaseSearch(size_t slot);
    void purgeIdleSearches(std::chrono::seconds idle);

private:
    struct Walk {
        SessionLevel level;
        // For a walk over the directory: the zones as they were at its start, and the objects that
        // were handed out, since several zones may have data of one object.
        ZoneHierarchyPtr zones;
        std::unordered_set<Guid> seen;
        // For a walk over the cache: the marker's GUID at its start.
        Guid marker;
    };

    Walk& walkOf(DSObjectType type);
    ADObject nextCached(Walk& walk, DSObjectType type);
    ADObject nextFromZones(Walk& walk, DSObjectType type);
    bool skipToUnixObject(DSObjectType type, ADObject& item, const char* noun);
    size_t findFreeSearchSlot();

    std::array<Walk, DSObjectType_Max + 1> m_walks;
    std::vector<std::unique_ptr<LdapPagedSearchData>> m_searches;
    bool m_aliasesFromUsers = false;
};

}  // namespace zorv
