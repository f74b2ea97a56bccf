#include "base/nameservice/netgroup_helper.h"

#include <cstdio>

#include "base/directory/caches.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"

namespace zorv {

static LogCategory logger("base.objecthelper.netgroup");

NetgroupObjectHelper& NetgroupObjectHelper::instance() {
    static auto& helper = *new NetgroupObjectHelper;
    return helper;
}

ADObject NetgroupObjectHelper::cached(std::string_view name) {
    const ADObject netgroup = dcCache().fetch(m_nameIndex.get(name));
    return !netgroup.isNull() && netgroup.getString(PN::ZORV_NGRNAME) == name ? netgroup : nullptr;
}

void NetgroupObjectHelper::prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) {
    NisMapObjectHelper::prepare(fresh, previous, ops);
    fresh.erase(PN::ZORV_NGRALLTRIPLES);
}

void NetgroupObjectHelper::index(const ADObject& netgroup) {
    const std::string name = netgroup.getString(PN::ZORV_NGRNAME);
    if (!name.empty()) m_nameIndex.put(name, netgroup.guid());
}

void NetgroupObjectHelper::clearIndexes(const ADObject& netgroup) {
    LOG(logger, TRACE, "clearIndexes %s", netgroup.getString(PN::ZORV_DN).c_str());
    const std::string name = netgroup.getString(PN::ZORV_NGRNAME);
    if (!name.empty()) m_nameIndex.erase(name, netgroup.guid());
}

void NetgroupObjectHelper::printIndexStats() {
    std::printf("NetgroupObjectHelper nameIndex:%zu\n", m_nameIndex.size());
}

}  // namespace zorv
