// The base class of the helpers that serve a whole object cache rather than one category. It keeps
// the index from DNs and SIDs to cached objects.
#pragma once

#include <string_view>

#include "base/cache/attribute_lists.h"
#include "base/cache/guid_index.h"
#include "base/cache/object_helper.h"

namespace zorv {

class CachedObjectHelper : public ObjectHelper {
public:
    explicit CachedObjectHelper(std::string_view indexName, std::string_view ageSuffix = {});

    // An object is indexed by its DN, its SID and its former SIDs, unless it has an "_AltKey".
    void index(const ADObject& object) override;
    using ObjectHelper::clearIndexes;
    void clearIndexes(const ADObject& object) override;
    void clearAllIndexes() override;
    bool checkIndexed(const ADObject& object) override;
    void printIndexStats() override;

    // The attributes that are read for objects of the category.
    virtual AttrList getAttributeList(std::string_view category) const = 0;

    // Returns the cache key for a DN (in any case), "<SID=...>" or "<GUID=...>". Returns the null
    // GUID when the index has no entry.
    Guid indexOf(std::string_view name);
    Guid indexOfSid(const SID& sid);

    // Whether the DN may be a key of the index. Negative entries, markers and local accounts have
    // made-up DNs that many objects share, so theirs may not.
    static bool isIndexableDn(std::string_view dn);
    // Whether the SID is the object's own or in its "sIDHistory".
    static bool hasSid(const ADObject& object, const SID& sid);

private:
    GuidIndex m_dnIndex;
};

}  // namespace zorv
