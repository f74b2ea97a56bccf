// The object helper of the netgroup map. It maintains the index "ngrname", which maps a netgroup's
// name to its cached object. The look-ups are in netgroups.h.
#pragma once

#include "base/nameservice/nis_map_helper.h"

namespace zorv {

class NetgroupObjectHelper final : public NisMapObjectHelper {
public:
    static NetgroupObjectHelper& instance();

    // Returns the cached netgroup or negative entry for `name`, even an expired one, or a null
    // object.
    ADObject cached(std::string_view name);

    // Parses the netgroup and discards the result of an earlier `expandTriples`.
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override;

    void index(const ADObject& netgroup) override;
    using ObjectHelper::clearIndexes;
    void clearIndexes(const ADObject& netgroup) override;
    void clearAllIndexes() override { m_nameIndex.clear(); }
    void printIndexStats() override;

private:
    NetgroupObjectHelper() : NisMapObjectHelper(*findNisMap(ExtType::netgroup)) {}

    GuidIndex m_nameIndex{"ngrname"};
};

}  // namespace zorv
