// The helper of a whole object cache. It keeps the index that leads from a DN or a SID to a cached
// object.
#pragma once

#include <string_view>

#include "base/cache/attribute_lists.h"
#include "base/cache/guid_index.h"
#include "base/cache/object_helper.h"

namespace zorv {

class CachedObjectHelper : public ObjectHelper {
public:
    explicit CachedObjectHelper(std::string_view indexName);

    // An object is indexed by its DN, its SID and its former SIDs, unless it has an "_AltKey".
    void index(const ADObject& object) override;
    using ObjectHelper::clearIndexes;
    void clearIndexes(const ADObject& object) override;
    void clearAllIndexes() override;
    bool checkIndexed(const ADObject& object) override;
    void printIndexStats() override;

    // The attributes that are read for objects of the category.
    virtual AttrList getAttributeList(std::string_view category) const = 0;

    // The cache key for a DN in any case, for "<SID=...>" or for "<GUID=...>"; the null GUID when
    // the index has none.
    Guid indexOf(std::string_view name);
    Guid indexOfSid(const SID& sid);

    // False for the DNs that many made-up objects share: negative entries, markers, local accounts.
    static bool isIndexableDn(std::string_view dn);
    // Whether the SID is the object's own or in its "sIDHistory".
    static bool hasSid(const ADObject& object, const SID& sid);

private:
    GuidIndex m_dnIndex;
};

}  // namespace zorv
