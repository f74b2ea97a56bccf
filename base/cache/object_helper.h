// An object helper holds the rules for one category of directory objects: how long a cached copy
// lives, how a fresh copy is prepared, and which index keys lead to it. Each helper is a singleton
// that all threads share and that is never destroyed.
#pragma once

#include <atomic>
#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

#include "base/cache/cache_ops.h"
#include "base/cache/categories.h"
#include "base/cache/guid_index.h"
#include "base/object/object.h"

namespace zorv {

class ADBind;
class IDLookUp;

// Which of a group's member lists is meant.
enum class MemberSide { unixNames, directory };

class ObjectHelper {
public:
    // With an `ageSuffix` such as "user", the keys "quorad.cache.expires.user" and
    // "quorad.cache.refresh.user" override the general ages.
    explicit ObjectHelper(std::string_view category = {}, std::string_view ageSuffix = {});
    virtual ~ObjectHelper() = default;
    ObjectHelper(const ObjectHelper&) = delete;
    ObjectHelper& operator=(const ObjectHelper&) = delete;

    // The helper that has no rules of its own.
    static ObjectHelper& instance();

    const std::string& category() const { return m_category; }

    // Ages and expiry. Ages are seconds, read from the configuration at every call.

    virtual int64_t getExpireAge() const;
    virtual int64_t getRefreshAge() const;
    // Whether the cached copy is too old to use. The base class calls the static `expired` with
    // this helper's ages.
    virtual bool expired(const ADObject& cached, CacheOps ops);
    // Whether a cached copy has expired. That is so when it lacks "_server", when `mustRefresh`
    // says so, when it is older than `expireAge` or dated in the future, or when its
    // "_ObjectExpireTime" has come. `neverExpire`, `refresh` and `keepYoung` in `ops` change the
    // rule. A negative `expireAge` expires every copy.
    static bool expired(const ADObject& cached, int64_t expireAge, int64_t refreshAge,
                        CacheOps ops);
    // Whether the member lists in a cached group must be read again.
    virtual bool expiredMembers(const ADObject& group, CacheOps ops, MemberSide side);

    // From now on every copy that was acquired before `time` must be refreshed.
    static void setAllObjectsExpired(time_t time);
    // Whether a time of acquisition lies so far in the future that the clock has been set back
    // since, which leaves the age unknown.
    static bool isFromFuture(time_t acquired);
    // Whether the object is null or was acquired before the time of `setAllObjectsExpired`.
    static bool mustRefresh(const ADObject& object);
    static bool mustRefreshBasedOnTime(time_t acquired);
    // Whether the first values of the attribute `name` differ between the copies, or either copy
    // must be refreshed. When neither copy has the attribute, the answer is `otherwise`.
    static bool attributeChanged(const ADObject& a, const ADObject& b, std::string_view name,
                                 bool otherwise);
    // Whether either copy must be refreshed or their uSNChanged differ.
    static bool usnChanged(const ADObject& a, const ADObject& b);

    // Preparation. `previous` is the cached copy that `fresh` will replace, and may be null. These
    // functions are called under no lock, so they may look up other objects.

    // Completes an object that was just read from the directory, for example with its zone data,
    // and may replace the handle. When it throws, the look-up counts as "could not ask" and nothing
    // is stored. The base class only marks `fresh` as indexed when it is unchanged. An override
    // need not clear the index keys of `previous`; the cache does that when it stores `fresh`.
    virtual void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops);
    // Copies the attributes that only this host knows, such as a password hash, from `previous` to
    // `fresh`. It is called instead of `prepare` for `CacheOps::unprepared`. The base class
    // forwards users and groups to their helpers.
    virtual void preserveLocalAttrs(const ADObject& fresh, const ADObject& previous, CacheOps ops);
    // Removes the attributes that the agent must not send to its clients.
    virtual void censor(const ADObject& object);

    // Unix profiles.

    virtual bool hasZoneProfile() const;
    // Copies the profile attributes that `target` lacks from `source`, the profile in a parent
    // zone. Returns whether `target` is complete now.
    virtual bool mergeInheritableAttrs(const ADObject& target, const ADObject& source);
    virtual void removeRequiredAttrs(const ADObject& object);
    virtual bool hasRequiredAttrs(const ADObject& object);
    // Returns the names of the required attributes that the object lacks, each preceded by a blank.
    virtual std::string missingRequiredAttrs(const ADObject& object);

    // Operations on the object's extension object in the joined zone. In the base class, which
    // knows no zones, they do nothing and return a null object.

    virtual ADObject addExtendedObject(const ADObject& object, ADBind& binding);
    virtual ADObject updateExtendedObject(const ADObject& object, ADBind& binding);
    virtual void removeExtendedObject(const ADObject& object, ADBind& binding);
    virtual ADObject getZORVData(const ADObject& object, ADBind& binding);

    // Indexes. The cache calls these functions while it holds `ZorvCache::objectMutex`, so they may
    // use only the object and their index files. The keys must be computed from the stored object
    // alone, because after a crash the indexes are repaired by calling `index` for every cached
    // object.

    virtual void index(const ADObject& object);
    // Erases the index keys of a copy that leaves the cache, except keys that another object has
    // taken.
    virtual void clearIndexes(const ADObject& object);
    // Erases the keys of `previous`, which `current` replaces. The base class calls the form above.
    virtual void clearIndexes(const ADObject& current, const ADObject& previous);
    virtual void clearAllIndexes();
    // Whether the indexes are known to lead to the object, so that storing it needs no `index`.
    virtual bool checkIndexed(const ADObject& object);
    // Writes the sizes of the indexes to standard output.
    virtual void printIndexStats();
    // Returns the indexes by Unix id and name, or null for a category without Unix ids.
    virtual IDLookUp* getIDLookUp();

    // The state of the enumeration that fills the cache with all objects of the category. Changing
    // the state takes `ZorvCache::objectMutex`.

    void beginIteration();
    void endIteration();
    // Marks the result of the enumeration as incomplete until it is repeated. An override of
    // `clearAllIndexes` calls this.
    void invalidateIteration();
    bool isIterating() const { return m_iteration == Iteration::running; }
    bool isIterationComplete() const { return m_iteration == Iteration::complete; }
    bool isIterationInvalidated() const { return m_iteration == Iteration::invalidated; }

private:
    enum class Iteration { none, running, complete, invalidated };

    void setIteration(Iteration state);

    const std::string m_category;
    // The keys that override the general ages; empty when there are none.
    const std::string m_expireKey;
    const std::string m_refreshKey;
    std::atomic<Iteration> m_iteration{Iteration::none};
};

// Finds cached users or groups by Unix id and by name. Each function returns a cache key, or the
// null GUID. An index entry can be stale, so the caller must compare the fetched object with the id
// or name that it asked for.
class IDLookUp {
public:
    IDLookUp(GuidIndex& idIndex, GuidIndex& nameIndex)
        : m_idIndex(idIndex), m_nameIndex(nameIndex) {}
    virtual ~IDLookUp() = default;

    // Whether a key of the name index is a Unix name, and not a directory name.
    virtual bool isUnixName(std::string_view key) const = 0;
    Guid lookupID(uint32_t id) const { return m_idIndex.get(std::to_string(id)); }
    virtual Guid indexOf(std::string_view name) const = 0;
    // Finds a user of `domain` by the value of "sAMAccountName" or "userPrincipalName". For groups
    // it returns the null GUID.
    virtual Guid indexOf(std::string_view /*attribute*/, std::string_view /*value*/,
                         std::string_view /*domain*/) const {
        return {};
    }

    GuidIndex& idIndex() const { return m_idIndex; }
    GuidIndex& nameIndex() const { return m_nameIndex; }

private:
    GuidIndex& m_idIndex;
    GuidIndex& m_nameIndex;
};

}  // namespace zorv
