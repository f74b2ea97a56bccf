// An object cache: one file with the directory objects that the agent has read, by GUID. The cache
// keeps its helper's indexes in step with the objects. Whether an object has expired is for the
// caller to decide.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "base/cache/cache_file.h"
#include "base/foundation/mutex.h"
#include "base/object/object.h"

namespace zorv {

class IndexBatch;
class ObjectHelper;

// Returns the GUID under which an object is cached: the value of its "_AltKey" if it has one, else
// its own GUID.
Guid cacheKey(const ADObject& object);

// The class is thread-safe, and doesn't throw when the disk fails. While the cache is switched off
// (`NoCacheMode`), it is empty and stores nothing.
class ZorvCache final {
public:
    // Whether changed attributes may have changed the object's index keys.
    enum class Indexes { keep, update };
    // Whether the cache is emptied even while users or groups are being enumerated.
    enum class Force : bool { no, yes };
    // `negativeOnly` keeps the answers that a zone or a part of one doesn't exist, and those that
    // can't be renewed because their domain is down.
    enum class Sweep { all, negativeOnly };

    // Doesn't open the file yet. `helper` may be null.
    ZorvCache(std::string path, ObjectHelper* helper);
    ~ZorvCache();

    // The mutex that is held while a record of any cache changes together with the indexes.
    static Mutex& objectMutex();

    // Opens or creates the file, and empties it if it is damaged or of another version. When the
    // file can't be opened, switches the cache off for a minute and returns false.
    bool open();
    // Reads the whole file and removes what is damaged.
    void check();
    // Writes all caches and indexes to the disk so that they survive a power cut. Otherwise that
    // happens only 30 seconds after a change, so call this after storing data that an offline logon
    // needs.
    void sync();

    // Returns a copy of the cached object that belongs to the caller, or null when the key isn't in
    // the cache.
    ADObject fetch(const Guid& key);
    // Return the cached objects in the order of the keys. Keys that aren't in the cache are left
    // out.
    ADObjectList fetchList(const GuidList& keys);
    ADObjectList fetchList(const std::vector<std::string>& keyTexts);

    // Stores the object under its `cacheKey`, and replaces the index keys of the previous copy by
    // the object's own. An object without a GUID is not stored.
    void store(const ADObject& object);
    void store(const ADObjectList& objects);
    // Writes a changed copy back without touching the indexes. Does nothing if the cache has
    // meanwhile lost the object or holds it with another uSNChanged.
    void update(const ADObject& object);
    // Copies the attributes `names` from `object` into its cached copy; an attribute that `object`
    // lacks is erased from the copy. Does nothing when there is no cached copy: `object` may still
    // be in preparation, and is then stored when that is finished. Only the index keys that these
    // attributes change are touched: another object may have taken one of the others.
    void storeUpdateAttrs(const ADObject& object, const std::vector<std::string>& names,
                          Indexes indexes);

    // Removes the object and its index keys.
    void flush(const ADObject& object);
    void flush(const ADObjectList& objects);
    void flushGuid(const Guid& key);
    // Empties the cache and the indexes. Returns false when an enumeration has prevented it.
    bool flush(Force force);
    // Removes the objects that were acquired more than `maxAge` seconds ago, and ends early when
    // `stop` returns true. Returns the number of objects that were found too old.
    int flushOld(int64_t maxAge, Sweep sweep, const std::function<bool()>& stop = {});
    // Removes the objects for which `test` returns true, and returns their number. The test is
    // called without a lock.
    int flushMatching(const std::function<bool(const ADObject&)>& test,
                      const std::function<bool()>& stop = {});

    // Recomputes the indexes from the objects of all caches if `cacheFilesNeedRepair` is set. Using
    // a cache does this too, at most once a minute.
    static void repairIndexes();

private:
    // Opens the file, and repairs the indexes if that is due. Returns whether the cache can be
    // used.
    bool isUsable();
    bool hasCurrentVersion();
    void writeSpecialObjects();
    // Returns the record's object. A damaged record is removed, and the result is null.
    ADObject parse(const Guid& key, std::string bytes);
    ADObject read(const Guid& key);
    void write(const Guid& key, const ADObject& object);
    // Writes the object and the changed index keys in `batch`.
    void writeWith(IndexBatch& batch, const ADObject& object);
    void empty();
    // Calls `visit` for each object except the version and dictionary records, until it returns
    // false. Throws IOException and BadDataException.
    void forEach(const std::function<bool(const Guid& key, const ADObject& object)>& visit);
    void indexAll();

    CacheFile m_file;
    ObjectHelper* const m_helper;
    // The `CacheFile::generation` for which the file's version was last checked.
    std::atomic<unsigned> m_checkedGeneration{0};
};

}  // namespace zorv
