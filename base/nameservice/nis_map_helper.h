// The object helpers of the NIS maps, one for each row of the table in schemas/nis_maps.h, and the
// look-ups that all maps have.
//
// A look-up returns valid entries only, and no object when the map has none. When neither the cache
// nor the directory can tell, it throws. Keys and values are given without LDAP escapes.
#pragma once

#include <string>
#include <string_view>

#include "base/cache/attribute_lists.h"
#include "base/cache/object_helper.h"
#include "base/schemas/nis_maps.h"
#include "base/zones/ext_schema.h"

namespace zorv {

class NisMapObjectHelper : public ObjectHelper {
public:
    explicit NisMapObjectHelper(const NisMap& map);

    // Throws BadDataException for a type that is no NIS map.
    static NisMapObjectHelper& instance(DSObjectType type);

    AttrList getAttrs() const { return getAttributesForCategory(category()); }
    // The generic attributes, those that the zone keeps an entry in, and the custom ones.
    AttributeList buildAttrs() const;

    // Has the zone's schema parse the entry.
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override;

    ADObject findNSSObjectByKey(std::string_view key, CacheOps ops) const;
    // The entries with this key and these values; an empty key or value is not tested. In the
    // values of netgroups, hosts and ethers "*" is a wildcard: see `withoutWildcards`.
    ADObjectList findNSSObjectsByKeyValue(std::string_view key, const NssAttributes& values,
                                          CacheOps ops) const;
    // The first of those entries.
    ADObject findNSSObjectByKeyValue(std::string_view key, const NssAttributes& values,
                                     CacheOps ops) const;
    // The same for one value, which has no wildcards. An empty value finds nothing.
    ADObject findNSSObjectByAttrValue(std::string_view key, const std::string& attribute,
                                      std::string_view value, CacheOps ops) const;
    ADObject findNSSObjectByNameOrAlias(const std::string& name, const std::string& nameAttribute,
                                        const std::string& aliasAttribute, CacheOps ops) const;
    // The first entry whose text begins with `value`, or names it in a netgroup, and whose
    // attribute has that value.
    ADObject findNSSObjectByValue(std::string_view attribute, std::string_view value,
                                  CacheOps ops) const;

private:
    const NisMap& m_map;
};

// The schema that answers for the NIS maps: that of the joined zone.
ExtSchemaPtr nisMapSchema();

// The text with a backslash before each "*", which then stands for itself.
std::string withoutWildcards(std::string_view text);

}  // namespace zorv
