// The helper of the netgroup map. It keeps the index "ngrname", from a netgroup's name to its
// cached object. The look-ups are in netgroups.h.
#pragma once

#include "base/nameservice/nis_map_helper.h"

namespace zorv {

class NetgroupObjectHelper final : public NisMapObjectHelper {
public:
    static NetgroupObjectHelper& instance();

    // The cached netgroup or negative entry with this name, whatever its age; else no object.
    ADObject cached(std::string_view name);

    // Also forgets an earlier expansion.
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
