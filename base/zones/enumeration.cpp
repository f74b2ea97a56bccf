// The walks over all objects of one type in one zone.

#include <chrono>
#include <thread>

#include "base/directory/ad_object_helper.h"
#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/directory/deferred_failure.h"
#include "base/directory/thread_work.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/zones/walk_failures.h"
#include "base/zones/zone_access.h"

namespace zorv {

static LogCategory logger("base.schema");

namespace {

// Relies on the order of the enum: every value up to DSObjectType_Computer counts as an account
// type, so a new type placed before it would be treated as one here, in isShown and in the choice
// of binding.
bool isAccountType(DSObjectType type) { return type <= DSObjectType_Computer; }

// A type's name in the line about a redirected search.
const char* typeWord(DSObjectType type) {
    static constexpr const char* WORDS[] = {
        "local_user", "local_group", "alias_user", "netgroup",     "protocol", "rpc",
        "host",       "ether",       "network",    "alias",        "service",  "audit_user",
        "prof_attr",  "exec_attr",   "bootparams", "netmask",      "printer",  "project",
        "auth_attr",  "user_attr",   "automount",  "automountMap", "any"};
    // Stops the build when a type is added between DSObjectType_LocalUser and DSObjectType_Any
    // without a word for it. It compares only the counts, so the words must be kept in the enum's
    // order by hand.
    static_assert(std::size(WORDS) == DSObjectType_Any - DSObjectType_LocalUser + 1);
    // A type below DSObjectType_LocalUser wraps round to a huge unsigned number, so the one
    // comparison below catches values on both sides of the table.
    const size_t position = type - DSObjectType_LocalUser;
    return position < std::size(WORDS) ? WORDS[position] : "<unknown>";
}

void requireWalkable(DSObjectType type, const char* operation) {
    if (type < DSObjectType_Min || type >= DSObjectType_Any)
        throw BaseException(VS("Illegal DSObjectType value in %s: %d", operation, type),
                            result::BAD_DATA);
}

// Both go together. advanceInSearch takes a missing search as the order to start one and a missing
// position as "before the first entry"; a position of 4 left from an old search would make the
// next one begin at entry 5. The search index is left to the caller.
void dropSearch(SessionLevel& level) {
    level.pagedSearch.reset();
    level.pageBuffer.reset();
}

// Needs a search and a position, as they are after a successful advance. The reference points into
// the current page, so it must not be kept across the next advance or dropSearch.
const ADObject& currentEntry(const SessionLevel& level) {
    return level.pagedSearch->objects.at(*level.pageBuffer);
}

// Steps through the entries of all of a schema's searches.
struct Walk {
    ExtSchema& schema;
    DSObjectType type;
    std::string_view extraFilter;
    CacheOps ops;
    Background background;

    // Moves to the next entry. Throws DomainNotFoundException after the last search.
    void advance(SessionLevel& level) const {
        // The loop ends in one of two ways: a search yields an entry, or the index runs past the
        // last search and getEnumerationBind throws from within startSearch. Searches without
        // entries are passed over.
        while (!advanceInSearch(level)) {
            dropSearch(level);
            ++level.searchIndex;
        }
    }

    // Returns false once the search has no more entries. With a first page of two entries the
    // position goes from unset to 0, then 1, then 2; as 2 is past the end, the next page is
    // fetched and the position returns to 0.
    bool advanceInSearch(SessionLevel& level) const {
        if (!level.pagedSearch) startSearch(level);
        PagedObjectListImpl& search = *level.pagedSearch;
        // A page may be empty without being the last.
        for (level.pageBuffer = level.pageBuffer ? *level.pageBuffer + 1 : 0;
             *level.pageBuffer >= search.objects.size(); level.pageBuffer = 0) {
            // Tested only when the page is used up, because the last page can still hold entries
            // that have not been handed out.
            if (search.done) return false;
            schema.getEnumerationBind(level.searchIndex, type)->nextPage(search, defaultOps);
        }
        return true;
    }

    void startSearch(SessionLevel& level) const {
        // If the search throws, the assignment does not take place and the level stays without a
        // search. skipFailedSearch tells by this that the failure came at the start and not in the
        // middle.
        level.pagedSearch =
            schema.getEnumerationPagedSearch(type, level.searchIndex, extraFilter, ops, background);
        const size_t count = level.pagedSearch->objects.size();
        const char* filter = level.pagedSearch->request.filter.c_str();
        if (count == 0 && level.pagedSearch->done)
            LOG(logger, DEBUG, "No unix %ss in domain %d.  Search: %s",
                getObjectTypeName(type).c_str(), level.searchIndex, filter);
        else if (background == Background::yes)
            LOG(logger, DEBUG, "session %p, Search:%s, Items: %zu", static_cast<void*>(&level),
                filter, count);
        else
            LOG(logger, DEBUG, "Search:%s, Items: %zu", filter, count);
    }
};

// Called from a catch block. Moves on to the schema's next search when the failed one was refused
// at its start. Otherwise the enumeration is incomplete: it moves on too when another domain has
// failed, which `outage` keeps, and else rethrows.
void skipFailedSearch(SessionLevel& level, const ZORVException& error, const std::string& report,
                      DeferredFailure& outage) {
    // Must be worked out before dropSearch, which clears the search it looks at. A search refused
    // at its start counts as complete, unless the domain could not be asked; a failure while
    // fetching a later page means that entries are missing.
    const bool isIncomplete = level.pagedSearch || couldNotAsk(error);
    dropSearch(level);
    if (isIncomplete && !isOtherDomainsFailure(error)) {
        LOG(logger, INFO, "%s '%s' -- giving up immediately", report.c_str(), error.what());
        // Rethrows the exception being handled with its full type, which throwing `error` would
        // cut down to ZORVException. The index has not moved, so another advance on this level
        // would repeat the same search from its first entry.
        throw;
    }
    LOG(logger, WARN, "%s '%s' -- moving to next domain", report.c_str(), error.what());
    ++level.searchIndex;
    if (isIncomplete) outage.keepCurrent();
}

bool isShown(const ADObject& candidate, DSObjectType type) {
    if (isAccountType(type)) {
        if (candidate.hasValue(PN::ZORV_UNIXNAME)) return true;
        LOG(logger, DEBUG, "Skipping override item (%s)", candidate.dn().c_str());
        return false;
    }
    // Types between the account types and DSObjectType_Netgroup are shown without a check. Of the
    // entries left out here, conflict entries go without a log line.
    if (type < DSObjectType_Netgroup || !isSkippedEntry(candidate)) return true;
    if (!isConflictEntry(candidate))
        LOG(logger, DEBUG, "Skipping invalid NSS item (%s)", candidate.dn().c_str());
    return false;
}

// Returns the object of the current entry, or a null object when listings leave it out. `outage`
// keeps the failure of the object's domain, if that is not the host's own.
ADObject shownItem(ExtSchema& schema, SessionLevel& level, DSObjectType type,
                   DeferredFailure& outage) {
    const ADObject entry = currentEntry(level);
    try {
        const ADObject candidate = schema.currentItem(level, type);
        if (!candidate.isNull()) return isShown(candidate, type) ? candidate : nullptr;
        LOG(logger, INFO, "Skipping invalid object (%s)", entry.dn().c_str());
    } catch (const NotFoundException&) {
        LOG(logger, INFO, "Skipping orphaned item (%s)", entry.dn().c_str());
    } catch (const ZORVException& error) {
        // Only a domain that could not be asked is worth reporting later. Other errors concern
        // this one entry, which is left out while the walk goes on.
        if (couldNotAsk(error)) outage.keepOtherDomains(error);
        LOG(logger, DEBUG, "Skipping orphaned/unavailable user (%s)", entry.dn().c_str());
    }
    return nullptr;
}

// Lets administrators spare their controllers while all hosts fill their caches.
void throttlePopulation() {
    // Only a thread that is doing a bulk fill pauses; others return at once. The pause comes once
    // per entry, so a setting of 20 adds about 20 seconds to 1000 entries.
    if (!threadWork().bulkFillInProgress) return;
    const int pause = Props().getInt(PN::QUORAD_ITERATION_POPULATION_TUNE_OPTION, 0);
    if (pause <= 0) return;
    LOG(logger, TRACE, "extra %d ms sleep", pause);
    std::this_thread::sleep_for(std::chrono::milliseconds(pause));
}

// Stores the user or group of `entry` in the cache. Returns false when the entry has none.
bool storeTarget(ExtSchema& schema, const ADObject& entry, DSObjectType type,
                 const ExtSchema::PopulateObserver& observer, DeferredFailure& outage) {
    const char* category = type == DSObjectType_Group ? AD_GROUP_CATEGORY : AD_USER_CATEGORY;
    try {
        throttlePopulation();
        // The target then finds its extension object in the cache, without a search of its own.
        if (schema.usesExtensionObjects()) dcCache().store(entry);
        const ADObject object = schema.getEnumerationObject(entry, category, defaultOps);
        if (object.isNull()) return false;
        // What the cache has already is not written again: rewriting the file's last record costs a
        // sync, while every other look-up waits.
        const bool isStored = object.getCache() != nullptr;
        // The observer sees the object before it is stored. Its presence also forces the store
        // below, even for an object that the cache has already.
        if (observer) observer(object);
        // It may have waited for the rest of its page since it was prepared.
        if (observer || !isStored) storePrepared(dcCache(), object, nullptr);
        return true;
    } catch (const ZORVException& error) {
        // One bad entry does not end the fill. It returns false, so it does not count towards the
        // caller's limit, and an outage of another domain is raised only when the caller rethrows
        // it.
        if (couldNotAsk(error)) outage.keepOtherDomains(error);
        return false;
    }
}

}  // namespace

void warnOfLimit(DSObjectType type, int limit) {
    LOG(logger, WARN, "The %s list ends after %d entries and may be incomplete; see %s",
        getObjectTypeName(type).c_str(), limit, PN::AUTO_SCHEMA_SEARCH_RETURN_MAX);
}

BindingPtr ExtSchema::getEnumerationBind(int index) {
    // This exception is also the regular end of a walk: after search 0, Walk::advance asks for
    // index 1 and its callers catch DomainNotFoundException as "no more entries".
    if (index != 0) throw DomainNotFoundException("Schema only supports one binding", 0);
    BindingPtr binding = asCachingBinding(getExtensionBinding(dcBinding()));
    if (!binding)
        throw BaseException("Schema " + m_schemaName + " has no binding to search with",
                            result::NOT_IN_NULL_SCHEMA);
    return binding;
}

BindingPtr ExtSchema::getEnumerationBind(int index, DSObjectType type) {
    // Comes first even for types that are redirected below, so that an index past the last search
    // still ends the walk.
    BindingPtr binding = getEnumerationBind(index);
    if (isAccountType(type) || type == DSObjectType_Any) return binding;
    const std::string domain = DN::domainFromDN(getEnumerationBase(type, index));
    // The search base of these types can lie in a domain other than that of the binding, and then
    // the search has to go to that domain.
    if (binding->getDomain() == domain) return binding;
    LOG(logger, DEBUG, "Redirect to domain:%s for \"%s\" using adagent's binding", domain.c_str(),
        typeWord(type));
    return getBinding(domain);
}

ADObjectList ExtSchema::getEnumerationSearch(DSObjectType type, int index) {
    return getEnumerationBind(index, type)
        ->search({.filter = getEnumerationFilter(type),
                  .base = getEnumerationBase(type, index),
                  .attributes = getTypeAttributes(type),
                  .paged = true},
                 defaultOps);
}

PagedObjectList ExtSchema::getEnumerationPagedSearch(DSObjectType type, int index,
                                                     std::string_view extraFilter, CacheOps ops,
                                                     Background background) {
    const BindingPtr binding = getEnumerationBind(index, type);
    SearchRequest request{.filter = getEnumerationFilter(type),
                          .base = getEnumerationBase(type, index),
                          .attributes = getTypeAttributes(type)};
    // The extra filter must bring its own parentheses: "(a=b)" and "(c=d)" become "(&(a=b)(c=d))".
    if (!extraFilter.empty())
        request.filter = "(&" + request.filter + std::string(extraFilter) + ")";
    try {
        return binding->pagedSearch(pageSize(), request, ops, background);
    } catch (const LDAPNoSuchObjectException&) {
        // The search base is gone, so the zone's DN is looked up anew. If the base comes out the
        // same, a retry would fail in the same way and the error is passed on. This check is what
        // keeps the recursion below from going round for ever.
        refreshZoneDN(getExtensionBinding());
        if (getEnumerationBase(type, index) == request.base) throw;
    }
    return getEnumerationPagedSearch(type, index, extraFilter, ops, background);
}

void ExtSchema::startList(SessionLevel& level, DSObjectType type) const {
    requireWalkable(type, "startList");
    // Only resets the position and sends nothing; the first nextItem starts the search.
    dropSearch(level);
    level.searchIndex = 0;
    level.listStarted = false;
    level.itemsHandedOut = 0;
}

void ExtSchema::doEndList(SessionLevel& level, DSObjectType type) const {
    requireWalkable(type, "doEndList");
    level.listEnded = true;
}

ADObject ExtSchema::currentItem(SessionLevel& level, DSObjectType type) {
    // Without a current entry, or in a session that is not started or is at its end, the result is
    // null. shownItem treats such a null as an invalid object and skips the entry.
    if (!level.pageBuffer || !level.started || level.atEnd) return nullptr;
    const ADObject entry = currentEntry(level);
    LOG(logger, DEBUG, "session: %p, item: %s", static_cast<void*>(&level), entry.dn().c_str());
    return getEnumerationObject(entry, getCategoryForType(type), level.options);
}

ADObject ExtSchema::nextItem(SessionLevel& level, DSObjectType type) {
    // The same group is handed out again without moving on, as long as the level marks it as
    // unfinished.
    if (type == DSObjectType_Group && level.unfinishedGroup != 0) {
        LOG(logger, DEBUG, "nextItem returning unfinished group at %d", level.unfinishedGroup);
        return currentItem(level, type);
    }
    const Walk walk{*this, type, {}, defaultOps, Background::yes};
    for (;;) {
        // A new one for each round, so a failure is raised right after the entry or search it
        // belongs to. populateCache instead keeps one for its whole run.
        DeferredFailure outage;
        try {
            walk.advance(level);
            ADObject item = shownItem(*this, level, type, outage);
            if (!item.isNull()) {
                ++level.itemsHandedOut;
                return item;
            }
        } catch (const DomainNotFoundException&) {
            dropSearch(level);
            level.listEnded = true;
            level.searchIndex = 0;
            return nullptr;
        } catch (const ZORVException& error) {
            skipFailedSearch(level, error,
                             "nextItem(" + getObjectTypeName(type) + ") got exception", outage);
        }
        // The next call goes on behind what is missing.
        outage.rethrow();
    }
}

void ExtSchema::populateCache(DSObjectType type, std::string_view extraFilter,
                              const PopulateObserver& observer) {
    const std::string typeName = getObjectTypeName(type);
    if (hasSchemaFlag(type)) {
        LOG(logger, DEBUG, "Skip populate %s at zone level %d", typeName.c_str(), m_zoneLevel);
        return;
    }
    const int limit = getSearchReturnMax(0);
    const Walk walk{*this, type, extraFilter, CacheOps::none, Background::no};
    SessionLevel position;
    DeferredFailure outage;
    // Only stored entries count. With a limit of 3 and a second entry that has no user, the loop
    // stops after the fourth. It does not look whether more would follow, and a limit of 0 or less
    // means no limit.
    for (int stored = 0; limit <= 0 || stored < limit;) {
        // Stands outside the try block, so the handlers below cannot take the shutdown for a
        // failed search and go on.
        if (isShuttingDown()) throw SystemException("shutting down");
        try {
            walk.advance(position);
            if (storeTarget(*this, currentEntry(position), type, observer, outage)) ++stored;
        } catch (const DomainNotFoundException&) {
            // Must come before the group count is saved, or a count that lacks the groups of a
            // failed domain would be recorded as the full one.
            outage.rethrow();
            if (type != DSObjectType_Group) return;
            LOG(logger, DEBUG, "populateCache: %d zone groups", stored);
            Props().setProperty(PN::QUORAD_ZONE_GROUP_COUNT, std::to_string(stored));
            return;
        } catch (const ZORVException& error) {
            // getEnumerationBind throws this code when the schema has no binding to search with.
            // There is nothing to fill then, so it ends the run quietly.
            if (error.rc() == result::NOT_IN_NULL_SCHEMA) {
                LOG(logger, INFO, "Populate Cache: Object iteration (%s): (%s)", typeName.c_str(),
                    error.what());
                return;
            }
            skipFailedSearch(position, error, "populate cache(" + typeName + ") error", outage);
        }
    }
    warnOfLimit(type, limit);
    outage.rethrow();
}

}  // namespace zorv
