#include "base/nameservice/session_data.h"

#include <algorithm>
#include <utility>

#include "base/access/overrides.h"
#include "base/directory/ad_object_helper.h"
#include "base/directory/bindings.h"
#include "base/directory/thread_work.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/nameservice/list_markers.h"
#include "base/nameservice/population.h"
#include "base/nameservice/zone_population.h"
#include "base/users/attribute_lists.h"
#include "base/users/unix_object_helper.h"
#include "base/zones/name_policy.h"

namespace zorv {

namespace {

LogCategory logger("quorad.session");

bool isHiddenPrivateGroup(const ADObject& item, DSObjectType type) {
    return type == DSObjectType_Group &&
           item.dn().find(PN::AUTO_PRIVATE_GROUP_DN) != std::string::npos && !listsPrivateGroups();
}

// An override gives the user's ordinary shell. The shell that was decided from it stays.
bool overrideExceptShell(const ADObject& user) {
    const ADObject decided = user.copy({PN::ZORV_LOGINSHELL});
    const bool isKept = NssOverrideUser(user);
    decided.copyAttribute(user, PN::ZORV_LOGINSHELL);
    return isKept;
}

// The lists may have changed since the object was cached.
bool isIgnored(const ADObject& item) {
    const std::string category = item.category();
    if (category == AD_USER_CATEGORY && !overrideExceptShell(item)) return true;
    if (category == AD_GROUP_CATEGORY && !NssOverrideGroup(item)) return true;
    return ignoreUnixName(item.getString(PN::ZORV_UNIXNAME), getTypeForCategory(category));
}

// Whether a listing shows the object that the name index has under `key`. Completes a user that was
// fetched in bulk.
bool isListed(const ADObject& item, DSObjectType type, const std::string& key, CacheOps ops) {
    if (isHiddenPrivateGroup(item, type)) {
        LOG(logger, TRACE, "Skipping private group.");
        return false;
    }
    if (item.getBool(PN::ZORV_PARTIALUSERINFO, false)) {
        LOG(logger, DEBUG, "SessionData::nextItem Fixing users %s ", key.c_str());
        completeUser(item, ops);
    }
    const bool hasName = item.hasValue(PN::ZORV_UNIXNAME);
    if (hasName && !isIgnored(item)) return true;
    LOG(logger, DEBUG, "SessionData::nextItem skip %s, because it %s", key.c_str(),
        hasName ? "is ignored" : "has no unix name");
    return false;
}

// Gives up the position in the searches of a schema.
void rewindSchema(SessionLevel& level) {
    level.pagedSearch.reset();
    level.pageBuffer.reset();
    level.searchIndex = 0;
    level.listStarted = false;
    level.itemsHandedOut = 0;
    level.depth = 0;
}

void markComplete(DSObjectType type) {
    if (isConnected()) return writeSearchMarkerWrapper(type);
    LOG(logger, DEBUG,
        "SessionData::endList: Skip creating searchMarker for object(%s) since system is unhealthy",
        getObjectTypeName(type).c_str());
}

}  // namespace

SessionData::Walk& SessionData::walkOf(DSObjectType type) {
    const size_t index = static_cast<size_t>(type);
    if (index >= m_walks.size()) throw BadDataException(VS("Illegal DSObjectType value: %d", type));
    return m_walks[index];
}

void SessionData::startLevel(DSObjectType type, uint8_t mode, CacheOps options) {
    Walk& walk = walkOf(type);
    SessionLevel& level = walk.level;
    rewindSchema(level);
    level.started = level.atEnd = false;
    level.firstLookup = true;
    level.cursor.clear();
    level.current = nullptr;
    level.mode = mode;
    level.options = options;
    walk.seen.clear();
    walk.outage = {};

    // Taken first, so that no flush after the cache's check goes unnoticed.
    walk.marker = searchMarkerGuid(type);
    level.cached = has(options, CacheOps::read) && checkCache(type);
    walk.zones = level.cached ? getZoneHierarchy() : loadedZoneHierarchy();
    level.maxDepth = walk.zones->getSchemaDepth();
    level.started = true;
}

ADObject SessionData::nextItem(DSObjectType type) {
    Walk& walk = walkOf(type);
    SessionLevel& level = walk.level;
    if (type == DSObjectType_Group && level.unfinishedGroup != 0) {
        LOG(logger, DEBUG, "nextItem returning unfinished group at %d", level.unfinishedGroup);
        return level.current;
    }
    level.current = nullptr;
    const ScopedThreadFlag manyUsers(threadWork().readsManyUsers);
    try {
        if (!level.started) startLevel(type);
        level.current = level.cached ? nextCached(walk, type) : nextFromZones(walk, type);
    } catch (const ZORVException& error) {
        LOG(logger, INFO, "Aborting enumeration(%s) error '%s'", getObjectTypeName(type).c_str(),
            error.what());
        throw;
    }
    if (!level.current.isNull()) return level.current;
    endList(type);
    if (!level.cached && has(level.options, CacheOps::store)) markComplete(type);
    return nullptr;
}

ADObject SessionData::nextCached(Walk& walk, DSObjectType type) {
    LOG(logger, DEBUG, "Iterate cache for %s", getObjectTypeName(type).c_str());
    SessionLevel& level = walk.level;
    const UnixObjectHelper& helper = *listingHelper(type);
    for (;;) {
        // The position moves only past an object that has been judged.
        std::string key = level.cursor;
        const ADObject item =
            level.firstLookup ? helper.getFirstByName(key) : helper.getNextByName(key);
        if (item.isNull()) break;
        if (key == level.cursor) {
            LOG(logger, ERROR, "current item == next item. Cache corruption?");
            throw IOException("The name index is damaged");
        }
        const bool listed = isListed(item, type, key, level.options);
        level.firstLookup = false;
        level.cursor = std::move(key);
        if (!listed) continue;
        LOG(logger, DEBUG, "SessionData::nextItem - session:%p, item:%s index: %s",
            static_cast<void*>(this), item.dn().c_str(), level.cursor.c_str());
        return item;
    }
    if (searchMarkerGuid(type) != walk.marker)
        throw TryAgainException("The cache was emptied during the listing");
    return nullptr;
}

ADObject SessionData::nextInZone(Walk& walk, ExtSchema& schema, DSObjectType type) {
    for (;;) {
        try {
            return schema.nextItem(walk.level, type);
        } catch (const ZORVException& error) {
            walk.outage.keepOtherDomains(error);
        }
    }
}

ADObject SessionData::nextFromZones(Walk& walk, DSObjectType type) {
    for (SessionLevel& level = walk.level;; ++level.depth) {
        if (const ExtSchemaPtr& schema = walk.zones->getSchema(level.depth)) {
            for (ADObject item(nullptr); !(item = nextInZone(walk, *schema, type)).isNull();) {
                if (walk.seen.insert(cacheKey(item)).second) return item;
                // A search that began again after a failure must not reach the schema's limit
                // early.
                --level.itemsHandedOut;
            }
            // Any schema takes a NIS map from the nearest zone that has it.
            if (isNisMapCategory(getCategoryForType(type))) return nullptr;
        }
        if (level.depth >= level.maxDepth) break;
    }
    walk.zones->requireAllZones(getObjectTypeName(type));
    if (walk.outage) {
        rewindSchema(walk.level);
        std::exchange(walk.outage, {}).rethrow();
    }
    return nullptr;
}

ADObject SessionData::currentItem(DSObjectType type) {
    Walk& walk = walkOf(type);
    SessionLevel& level = walk.level;
    if (level.cached) {
        if (level.cursor.empty()) nextItem(type);
        LOG(logger, DEBUG, "currentItem %s", level.cursor.c_str());
        return level.current;
    }
    if (!level.current.isNull() || !level.started) return level.current;
    LOG(logger, DEBUG, "Current %s object is null (restart).  Calling schema->currentItem",
        getObjectTypeName(type).c_str());
    const ExtSchemaPtr& schema = walk.zones->getSchema(level.depth);
    return schema ? schema->currentItem(level, type) : nullptr;
}

bool SessionData::skipToUnixObject(DSObjectType type, ADObject& item, const char* noun) {
    try {
        if (item.isNull()) item = currentItem(type);
    } catch (const NotFoundException&) {
        LOG(logger, INFO, "Skipping orphaned %s", noun);
    }
    if (item.isNull() && !isAtEnd(type)) item = nextItem(type);
    for (; !item.isNull(); item = nextItem(type)) {
        if (isHiddenPrivateGroup(item, type))
            LOG(logger, DEBUG, "Skipping private group.");
        else if (isUsable(item) && item.hasValue(PN::ZORV_UNIXNAME))
            return true;
        else
            LOG(logger, DEBUG, "Skipping non-unix %s.", noun);
        // An unfinished group would be given again for ever.
        level(type).unfinishedGroup = 0;
    }
    return false;
}

bool SessionData::currentUser(DSObjectType type, ADObject& item) {
    return skipToUnixObject(type, item, "user");
}

bool SessionData::currentGroup(ADObject& item) {
    return skipToUnixObject(DSObjectType_Group, item, "group");
}

void SessionData::endList(DSObjectType type) {
    Walk& walk = walkOf(type);
    if (walk.zones)
        if (const ExtSchemaPtr& schema = walk.zones->getSchema(walk.level.depth))
            schema->doEndList(walk.level, type);
    walk.level.atEnd = true;
    rewindSchema(walk.level);
    walk.seen = {};
}

void SessionData::setAliasSource() {
    const std::string source = lower(Props().getProperty(PN::NSS_ALIAS_SOURCE, "nismaps"));
    m_aliasesFromUsers =
        source == "mail" ||
        (source == "proxyaddresses" && listContains(*getUserAttributes(), source, Case::ignored));
}

DSObjectType SessionData::mapAliasType(DSObjectType type) const {
    return type == DSObjectType_Alias && m_aliasesFromUsers ? DSObjectType_AliasUser : type;
}

size_t SessionData::findFreeSearchSlot() {
    const size_t slot =
        std::find(m_searches.begin(), m_searches.end(), nullptr) - m_searches.begin();
    if (slot == m_searches.size()) m_searches.emplace_back();
    return slot;
}

size_t SessionData::addSearch(std::unique_ptr<LdapPagedSearchData> search) {
    const size_t slot = findFreeSearchSlot();
    m_searches[slot] = std::move(search);
    return slot;
}

LdapPagedSearchData* SessionData::search(size_t slot) const {
    return slot < m_searches.size() ? m_searches[slot].get() : nullptr;
}

void SessionData::releaseSearch(size_t slot) {
    if (slot < m_searches.size()) m_searches[slot].reset();
}

void SessionData::purgeIdleSearches(std::chrono::seconds idle) {
    for (auto& search : m_searches)
        if (search && search->lastUsed() < monotonicNow() - idle) search.reset();
}

}  // namespace zorv
