// The object helpers of the NIS maps, one for each row of the table in schemas/nis_maps.h, and the
// look-ups that all maps have.
//
// A look-up returns only valid entries, and a null object when the map has no match. It throws when
// neither the cache nor the directory can answer. Keys and values are given without LDAP escapes.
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

    // Returns the helper of a map. Throws BadDataException for a type that is not a NIS map.
    static NisMapObjectHelper& instance(DSObjectType type);

    AttrList getAttrs() const { return getAttributesForCategory(category()); }
    // Builds the list of attributes to fetch for an entry: the generic ones, those in which the
    // zone stores the entry, and the custom ones.
    AttributeList buildAttrs() const;

    // Parses the entry into its zone attributes, using the zone's schema.
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override;

    ADObject findNSSObjectByKey(std::string_view key, CacheOps ops) const;
    // Finds the entries that have `key` and all `values`; an empty key or value is not tested. In
    // the values of netgroups, hosts and ethers "*" is a wildcard; see `withoutWildcards`.
    ADObjectList findNSSObjectsByKeyValue(std::string_view key, const NssAttributes& values,
                                          CacheOps ops) const;
    // Returns the first result of `findNSSObjectsByKeyValue`.
    ADObject findNSSObjectByKeyValue(std::string_view key, const NssAttributes& values,
                                     CacheOps ops) const;
    // Like `findNSSObjectByKeyValue` for a single value, in which "*" is not a wildcard. An empty
    // value finds nothing.
    ADObject findNSSObjectByAttrValue(std::string_view key, const std::string& attribute,
                                      std::string_view value, CacheOps ops) const;
    ADObject findNSSObjectByNameOrAlias(const std::string& name, const std::string& nameAttribute,
                                        const std::string& aliasAttribute, CacheOps ops) const;
    // Returns the first entry whose text begins with `value` (for netgroups: contains it) and whose
    // zone attribute `attribute` has that value.
    ADObject findNSSObjectByValue(std::string_view attribute, std::string_view value,
                                  CacheOps ops) const;

private:
    const NisMap& m_map;
};

// Returns the schema through which NIS maps are searched, which is that of the joined zone.
ExtSchemaPtr nisMapSchema();

// Escapes each "*" in `text` with a backslash, so that it is not taken for a wildcard.
std::string withoutWildcards(std::string_view text);

}  // namespace zorv
