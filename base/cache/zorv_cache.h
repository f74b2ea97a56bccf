// An object cache: the directory objects that the agent has read, by GUID, in one file. The cache
// keeps its helper's indexes in step and knows nothing of expiry.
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

class ObjectHelper;

// The GUID under which an object is cached: that of its "_AltKey", or else its own.
Guid cacheKey(const ADObject& object);

// Any thread may call. A failing disk is no exception here, and while the cache is switched off it
// is empty and stores nothing.
class ZorvCache final {
public:
    // Whether changed attributes may have changed the object's index keys.
    enum class Indexes { keep, update };
    // Whether the cache is emptied even while users or groups are being enumerated.
    enum class Force : bool { no, yes };
    enum class Sweep { all, negativeOnly };

    // Touches no file yet. `helper` may be null.
    ZorvCache(std::string path, ObjectHelper* helper);
    ~ZorvCache();

    // Held while a record changes together with the indexes, in whichever cache.
    static Mutex& objectMutex();

    // Opens or creates the file, and empties one that is damaged or of another version. When the
    // file can't be had, the cache is switched off for a while and the result is false.
    bool open();
    // Reads the whole file and removes what is damaged.
    void check();
    // Makes everything that is stored, in all caches and indexes, outlive a power cut. Storing does
    // so by itself only now and then; call this for what an offline logon needs.
    void sync();

    // A new object for the caller alone; null when the cache has none.
    ADObject fetch(const Guid& key);
    // The objects that the cache has, in the order of the keys.
    ADObjectList fetchList(const GuidList& keys);
    ADObjectList fetchList(const std::vector<std::string>& keyTexts);

    // Stores the object under its `cacheKey`. The index keys of the copy that it replaces give way
    // to its own. An object without a GUID is not stored.
    void store(const ADObject& object);
    void store(const ADObjectList& objects);
    // Writes a changed copy back and leaves the indexes as they are. When the cache no longer has
    // that state of the object, this is `store`.
    void update(const ADObject& object);
    // Copies the named attributes into the cached copy, and erases there those that `object` lacks.
    // Without a cached copy, the whole object is stored and indexed.
    void storeUpdateAttrs(const ADObject& object, const std::vector<std::string>& names,
                          Indexes indexes);

    // Removes the object and its index keys.
    void flush(const ADObject& object);
    void flush(const ADObjectList& objects);
    void flushGuid(const Guid& key);
    // Empties the cache and the indexes. Returns false when an enumeration has prevented it.
    bool flush(Force force);
    // Removes the objects that were acquired more than `maxAge` seconds ago, until `stop` says so.
    // Returns how many were found too old.
    int flushOld(int64_t maxAge, Sweep sweep, const std::function<bool()>& stop = {});

    // Makes the indexes agree with the objects of all caches again, if anything was lost. This also
    // happens by itself when a cache is used, once a minute at most.
    static void repairIndexes();

private:
    // Opens the file and repairs the indexes where that is due.
    bool isUsable();
    bool hasCurrentVersion();
    void writeSpecialObjects();
    // Null for a damaged record, which is removed.
    ADObject parse(const Guid& key, std::string bytes);
    ADObject read(const Guid& key);
    void write(const Guid& key, const ADObject& object);
    void empty();
    // Calls `visit` for each object but the special ones, while it returns true. Throws IOException
    // and BadDataException.
    void forEach(const std::function<bool(const Guid& key, const ADObject& object)>& visit);
    void indexAll();

    CacheFile m_file;
    ObjectHelper* const m_helper;
    // The generation of the file that is known to be of this version.
    std::atomic<unsigned> m_checkedGeneration{0};
};

}  // namespace zorv
