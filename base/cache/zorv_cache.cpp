#include "base/cache/zorv_cache.h"

#include <algorithm>
#include <limits>
#include <tuple>
#include <utility>

#include "base/cache/attribute_lists.h"
#include "base/cache/cache_ops.h"
#include "base/cache/index_batch.h"
#include "base/cache/no_cache_mode.h"
#include "base/cache/object_helper.h"
#include "base/cache/warmed_cache.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/object/dictionary.h"

namespace zorv {

namespace {

LogCategory logger("base.cache");

constexpr char DICTIONARY_CHECKSUM[] = "ZORV_DICTIONARY_CHECKSUM";
constexpr char DICTIONARY_VECTOR[] = "ZORV_DICTIONARY_VECTOR";
// Keeps the dictionary's own entries from being stored as their numbers.
constexpr char UNMAPPED_ATTR_PREFIX[] = "UNMAPPED_ATTR_PREFIX";
constexpr std::chrono::minutes REPAIR_INTERVAL{1};

struct SpecialKeys {
    Guid version{"ffff0000ffff0000ffff4a70cacbe440"};
    Guid encrypted{"ffff0000ffff0000ffff4a7ecacbe440"};
    Guid dictionary{"ffff0000ffff0000ffff0d1c7102a513"};
};

const SpecialKeys& specialKeys() {
    static const SpecialKeys keys;
    return keys;
}

// Whether the key is reserved for a record about the file itself. Any user can look such a GUID up,
// and a negative entry under it would invalidate the whole file.
bool isSpecial(const Guid& key) {
    const SpecialKeys& keys = specialKeys();
    return key == keys.version || key == keys.encrypted || key == keys.dictionary;
}

ADObject specialObject(const Guid& guid, const std::string& name) {
    ADObject object(guid.toDN() + ";CN=" + name + ",DC=$");
    object.setAcquired(std::numeric_limits<time_t>::max());
    return object;
}

// All caches of this process. `objectMutex` guards the list.
std::vector<ZorvCache*>& allCaches() {
    static auto& caches = *new std::vector<ZorvCache*>;
    return caches;
}

constinit std::atomic<Clock::Monotonic> nextRepair{};

bool isEnumerating() {
    return std::ranges::any_of(std::array{AD_USER_CATEGORY, AD_GROUP_CATEGORY}, [](auto category) {
        const ObjectHelper* helper = helperForCategory(category);
        return helper && helper->isIterating();
    });
}

// A map that the host uses is looked up again, and its entries are renewed, long before this.
constexpr int64_t LONGEST_AGE_OF_MISSING_CONTAINER = 30 * 24 * 3600;

// Whether a negative entry says that a zone, a zone's container or its authorization store doesn't
// exist. The agent may have asked that only at its start. But the containers of NIS maps have names
// that any user may try, so what is known of a missing container is forgotten in the end.
bool tellsOfZones(const ADObject& negative, int64_t age) {
    using enum AttrListId;
    const auto list = static_cast<AttrListId>(negative.getUInt(PN::ZORV_ATTRHASH, 0));
    return list == zone || list == azContainer || list == azApplication ||
           (list == container && age <= LONGEST_AGE_OF_MISSING_CONTAINER);
}

}  // namespace

Guid cacheKey(const ADObject& object) {
    const std::string alternate = object.getString(PN::ZORV_ALTKEY);
    return alternate.empty() ? object.guid() : Guid::fromString(alternate);
}

Mutex& ZorvCache::objectMutex() {
    static auto& mutex = *new Mutex;
    return mutex;
}

ZorvCache::ZorvCache(std::string path, ObjectHelper* helper)
    : m_file(std::move(path)), m_helper(helper) {
    const Lock hold(objectMutex());
    allCaches().push_back(this);
}

ZorvCache::~ZorvCache() {
    const Lock hold(objectMutex());
    std::erase(allCaches(), this);
}

bool ZorvCache::open() {
    if (NoCacheMode::isSet()) return false;
    if (m_checkedGeneration == m_file.generation()) return true;
    const Lock hold(objectMutex());
    try {
        if (!m_file.next(std::nullopt)) {
            writeSpecialObjects();
        } else if (!hasCurrentVersion()) {
            LOG(logger, INFO, "Flushing old object cache from previous version");
            empty();
        }
    } catch (const IOException& error) {
        LOG(logger, WARN, "Failed to open cache:%s, reason: %s; using nocache mode",
            m_file.path().c_str(), error.what());
        NoCacheMode::set();
        return false;
    }
    m_checkedGeneration = m_file.generation();
    return true;
}

bool ZorvCache::isUsable() {
    if (!open()) return false;
    if (cacheFilesNeedRepair() && monotonicNow() >= nextRepair.load()) repairIndexes();
    return true;
}

bool ZorvCache::hasCurrentVersion() {
    std::optional<std::string> version = m_file.fetch(specialKeys().version.bytes());
    if (!version || m_file.fetch(specialKeys().encrypted.bytes())) return false;
    try {
        return ADObject::fromSerialized(std::move(*version)).getInt(DICTIONARY_CHECKSUM, 0) ==
               getDictionaryVersion();
    } catch (const BadDataException& error) {
        LOG(logger, WARN, "Unable to fetch checksum object for cache file %s, reason=%s ",
            m_file.path().c_str(), error.what());
        return false;
    }
}

void ZorvCache::writeSpecialObjects() {
    const ADObject version = specialObject(specialKeys().version, "Cache Version");
    version[DICTIONARY_CHECKSUM] = getDictionaryVersion();
    write(version.guid(), version);

    const ADObject dictionary = specialObject(specialKeys().dictionary, "String Dictionary");
    ADAttribute& entries = dictionary[DICTIONARY_VECTOR];
    for (const std::string_view name : getDictionaryNames())
        entries.addVal(UNMAPPED_ATTR_PREFIX + std::string(name));
    write(dictionary.guid(), dictionary);
}

void ZorvCache::empty() {
    WarmedCache::noteFlush();
    m_file.clear();
    if (m_helper) m_helper->clearAllIndexes();
    writeSpecialObjects();
}

void ZorvCache::check() {
    if (!isUsable()) return;
    try {
        forEach([count = 0](const Guid&, const ADObject& object) mutable {
            LOG(logger, TRACE, "Cache load #%d %s", ++count, object.getString(PN::ZORV_DN).c_str());
            return true;
        });
    } catch (const BadDataException& error) {
        LOG(logger, INFO, "Problem reading cache (%s), deleting old cache file %s", error.what(),
            m_file.path().c_str());
        flush(Force::no);
    } catch (const IOException&) {
        LOG(logger, DEBUG, "%s: IO exception", m_file.path().c_str());
    }
}

void ZorvCache::sync() { syncCacheFiles(); }

void ZorvCache::forEach(const std::function<bool(const Guid&, const ADObject&)>& visit) {
    for (auto record = m_file.next(std::nullopt); record; record = m_file.next(record->first)) {
        const Guid key = Guid::fromRawString(record->first);
        if (isSpecial(key)) continue;
        const ADObject object = parse(key, std::move(record->second));
        if (!object.isNull() && !visit(key, object)) return;
    }
}

ADObject ZorvCache::parse(const Guid& key, std::string bytes) {
    try {
        ADObject object = ADObject::fromSerialized(std::move(bytes), this);
        // Reading any attribute validates the whole record.
        object.attributeExists(PN::ZORV_DN);
        return object;
    } catch (const BadDataException& error) {
        LOG(logger, WARN, "Removing the damaged object %s from %s: %s", key.toString().c_str(),
            m_file.path().c_str(), error.what());
        m_file.remove(key.bytes());
        cacheFilesNeedRepair() = true;
        return nullptr;
    }
}

ADObject ZorvCache::read(const Guid& key) {
    try {
        std::optional<std::string> bytes = m_file.fetch(key.bytes());
        return bytes ? parse(key, std::move(*bytes)) : nullptr;
    } catch (const IOException&) {
        LOG(logger, DEBUG, "%s: IO exception", m_file.path().c_str());
        return nullptr;
    }
}

void ZorvCache::write(const Guid& key, const ADObject& object) {
    m_file.store(key.bytes(), object.getSerialized());
}

ADObject ZorvCache::fetch(const Guid& key) {
    if (!isUsable() || key.isNull()) return nullptr;
    ADObject object = read(key);
    if (object.isNull())
        LOG(logger, TRACE, "Cache miss with guid %s", key.toString().c_str());
    else
        LOG(logger, TRACE, "Cache hit with guid %s%s", key.toString().c_str(),
            object.isNegative() ? " (neg)" : "");
    return object;
}

ADObjectList ZorvCache::fetchList(const GuidList& keys) {
    ADObjectList objects;
    for (const Guid& key : keys)
        if (ADObject object = fetch(key); !object.isNull()) objects.push_back(std::move(object));
    return objects;
}

ADObjectList ZorvCache::fetchList(const std::vector<std::string>& keyTexts) {
    GuidList keys;
    for (const std::string& text : keyTexts) keys.push_back(Guid::fromString(text));
    return fetchList(keys);
}

void ZorvCache::store(const ADObject& object) {
    const Guid key = cacheKey(object);
    if (key.isNull()) {
        LOG(logger, TRACE, "Cache rejected null guid");
        return;
    }
    if (isSpecial(key) || !isUsable()) return;
    LOG(logger, DEBUG, "Cache store %s : update indexes %s", object.toString().c_str(),
        object.isIndexed() ? "No" : "Yes");
    const Lock hold(objectMutex());
    IndexBatch batch;
    if (m_helper && !m_helper->checkIndexed(object)) {
        if (const ADObject previous = read(key); !previous.isNull())
            m_helper->clearIndexes(object, previous);
        m_helper->index(object);
        object.setIndexed(true);
    }
    writeWith(batch, object);
    object.setCache(this);
}

void ZorvCache::writeWith(IndexBatch& batch, const ADObject& object) {
    // In this order every stored object can be found at every moment.
    batch.writePuts();
    write(cacheKey(object), object);
    batch.writeErasures();
}

void ZorvCache::store(const ADObjectList& objects) {
    LOG(logger, TRACE, "Cache store object list %zu objects", objects.size());
    for (const ADObject& object : objects) store(object);
}

void ZorvCache::update(const ADObject& object) {
    const Guid key = cacheKey(object);
    if (key.isNull() || isSpecial(key) || !isUsable()) return;
    LOG(logger, TRACE, "ZorvCache::update: %s %s", m_file.path().c_str(),
        object.toString().c_str());
    const Lock hold(objectMutex());
    // Another thread may have removed or replaced the copy that the caller has changed. The
    // directory's later answer stands.
    const ADObject stored = read(key);
    if (zorv::isUsable(stored) && stored.compareAttribute(object, PN::AD_USNCHANGED, true))
        write(key, object);
}

void ZorvCache::storeUpdateAttrs(const ADObject& object, const std::vector<std::string>& names,
                                 Indexes indexes) {
    // No other thread may store or merge between the reading and the writing of the copy.
    const Lock hold(objectMutex());
    const ADObject copy = fetch(cacheKey(object));
    const bool isCached = zorv::isUsable(copy);
    LOG(logger, DEBUG, "storeUpdateAttrs %s cache %s", isCached ? "in" : "not in",
        object.getString(PN::ZORV_DN).c_str());
    if (!isCached) return;
    const bool mayChangeKeys = m_helper && indexes == Indexes::update;
    IndexBatch former;
    if (mayChangeKeys) m_helper->index(copy);
    IndexBatch batch;
    if (mayChangeKeys) m_helper->clearIndexes(copy);
    for (const std::string& name : names) {
        if (object.attributeExists(name))
            copy[name] = object[name];
        else
            copy.erase(name);
    }
    if (indexes == Indexes::keep) return update(copy);
    if (mayChangeKeys) m_helper->index(copy);
    batch.skipPutsOf(former);
    writeWith(batch, copy);
}

void ZorvCache::flush(const ADObject& object) {
    if (object.isNull() || !isUsable()) return;
    const Guid key = cacheKey(object);
    if (isSpecial(key)) return;
    LOG(logger, TRACE, "Cache (s)object flushed %s, %s", key.toString().c_str(),
        object.getString(PN::ZORV_DN).c_str());
    const Lock hold(objectMutex());
    // The caller's copy may be older than the stored one, and have other index keys.
    const ADObject stored = read(key);
    if (!stored.isNull()) m_file.remove(key.bytes());
    if (m_helper) m_helper->clearIndexes(stored.isNull() ? object : stored);
    object.setIndexed(false);
}

void ZorvCache::flush(const ADObjectList& objects) {
    for (const ADObject& object : objects) flush(object);
}

void ZorvCache::flushGuid(const Guid& key) { flush(fetch(key)); }

bool ZorvCache::flush(Force force) {
    LOG(logger, TRACE, "Flushing cache: %s", m_file.path().c_str());
    const Lock hold(objectMutex());
    if (force == Force::no && isEnumerating()) return false;
    empty();
    return true;
}

int ZorvCache::flushOld(int64_t maxAge, Sweep sweep, const std::function<bool()>& stop) {
    const time_t now = wallSeconds();
    const auto isOutdated = [&](const ADObject& negative, int64_t age) {
        return negative.isNegative() && !tellsOfZones(negative, age) &&
               (!m_helper || m_helper->expired(negative, defaultOps));
    };
    const auto isOld = [&](const ADObject& object) {
        const int64_t age = now - object.getAcquired();
        return age > maxAge && (sweep == Sweep::all || isOutdated(object, age));
    };
    return flushMatching(isOld, stop);
}

int ZorvCache::flushMatching(const std::function<bool(const ADObject&)>& test,
                             const std::function<bool()>& stop) {
    if (!isUsable()) return 0;
    std::vector<std::pair<Guid, time_t>> matching;
    try {
        forEach([&](const Guid& key, const ADObject& object) {
            if (stop && stop()) return false;
            if (test(object)) matching.emplace_back(key, object.getAcquired());
            return true;
        });
    } catch (const ZORVException& error) {
        LOG(logger, WARN, "Exception caught in flushMatching() %s", error.what());
    }
    for (const auto& [key, acquired] : matching) {
        if (stop && stop()) break;
        const Lock hold(objectMutex());
        // It may have been read again since the walk.
        if (const ADObject object = fetch(key);
            !object.isNull() && object.getAcquired() == acquired)
            flush(object);
    }
    return static_cast<int>(matching.size());
}

// Indexes all objects. When two objects claim one key, the one that was acquired later gets it;
// within the same second, a real object wins over a negative entry.
void ZorvCache::indexAll() {
    if (!m_helper) return;
    std::vector<std::tuple<time_t, bool, Guid>> order;
    forEach([&](const Guid& key, const ADObject& object) {
        order.emplace_back(object.getAcquired(), !object.isNegative(), key);
        return true;
    });
    std::ranges::sort(order);
    for (const auto& [acquired, isPositive, key] : order) {
        try {
            if (const ADObject object = read(key); !object.isNull()) m_helper->index(object);
        } catch (const ZORVException& error) {
            LOG(logger, WARN, "Cannot index %s: %s", key.toString().c_str(), error.what());
        }
    }
}

void ZorvCache::repairIndexes() {
    const Lock hold(objectMutex());
    if (!std::ranges::all_of(allCaches(), &ZorvCache::open)) return;
    try {
        // Opening an index shows whether it is missing or damaged.
        for (GuidIndex* index : GuidIndex::all()) index->first();
        if (!cacheFilesNeedRepair().exchange(false)) return;
        LOG(logger, DEBUG, "Comparing the cache's indexes with its objects");
        IndexBatch batch;
        for (ZorvCache* cache : allCaches()) cache->indexAll();
        batch.writePuts();
        batch.eraseAllOthers();
    } catch (const ZORVException& error) {
        LOG(logger, WARN, "Cannot repair the cache's indexes: %s", error.what());
        cacheFilesNeedRepair() = true;
    }
    nextRepair = monotonicNow() + REPAIR_INTERVAL;
}

}  // namespace zorv
