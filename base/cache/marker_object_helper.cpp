#include "base/cache/marker_object_helper.h"

#include "base/cache/zorv_cache.h"
#include "base/foundation/config_keys.h"

namespace zorv {

MarkerObjectHelper::MarkerObjectHelper() : ObjectHelper({}, "search"), m_searchIndex("search") {}

MarkerObjectHelper& MarkerObjectHelper::instance() {
    static auto& helper = *new MarkerObjectHelper;
    return helper;
}

Guid MarkerObjectHelper::getMarkerGuid(std::string_view key, Create create) {
    if (create == Create::no) return m_searchIndex.get(key);
    const Lock hold(ZorvCache::objectMutex());
    Guid guid = m_searchIndex.get(key);
    if (guid.isNull()) {
        guid = Guid::generate();
        m_searchIndex.put(key, guid);
    }
    return guid;
}

void MarkerObjectHelper::index(const ADObject& marker) {
    if (marker.hasValue(PN::ZORV_ZORVLDAPFILTER))
        m_searchIndex.put(marker.getString(PN::ZORV_ZORVLDAPFILTER), cacheKey(marker));
}

void MarkerObjectHelper::clearIndexes(const ADObject& marker) {
    if (marker.hasValue(PN::ZORV_ZORVLDAPFILTER))
        m_searchIndex.erase(marker.getString(PN::ZORV_ZORVLDAPFILTER), cacheKey(marker));
}

void MarkerObjectHelper::clearAllIndexes() { m_searchIndex.clear(); }

}  // namespace zorv
