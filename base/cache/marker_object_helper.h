// A marker is a cached object that remembers the answer of a search: "_zorvldapFilter" is the
// search's key, "_searchGuidList" the cache keys of the objects found. `VEDezurBinding` makes them.
#pragma once

#include <string_view>

#include "base/cache/guid_index.h"
#include "base/cache/object_helper.h"

namespace zorv {

class MarkerObjectHelper final : public ObjectHelper {
public:
    enum class Create : bool { no, yes };

    static MarkerObjectHelper& instance();

    // Returns the GUID of the marker for a search key. For an unknown key, `Create::yes` records
    // and returns a new GUID, and `Create::no` returns the null GUID.
    Guid getMarkerGuid(std::string_view key, Create create);

    void index(const ADObject& marker) override;
    using ObjectHelper::clearIndexes;
    void clearIndexes(const ADObject& marker) override;
    void clearAllIndexes() override;

private:
    MarkerObjectHelper();

    GuidIndex m_searchIndex;
};

}  // namespace zorv
