#include "base/zones/conflicts.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/object/unix_id.h"

namespace zorv {

static LogCategory logger("base.zonehier");

const char* idAttributeOf(std::string_view category) {
    return category == AD_GROUP_CATEGORY ? PN::ZORV_GID : PN::ZORV_UID;
}

bool conflictsWithNearerZone(const ZoneHierarchy& zones, const ADObject& object,
                             std::string_view category, IdentityLevels from, CacheOps ops,
                             const GuidList& own) {
    const auto id = getUnixId(object, idAttributeOf(category));
    const std::string name = object.getString(PN::ZORV_UNIXNAME);
    LOG(logger, TRACE, "Checking for uid or unixname conflict %s", name.c_str());

    for (int level = 0; level <= zones.getSchemaDepth(); ++level) {
        const ExtSchemaPtr& schema = zones.getSchema(level);
        const bool byId = id && level < from.id;
        const bool byName = !name.empty() && level < from.name;
        if (!schema || (!byId && !byName)) continue;

        LOG(logger, TRACE, "Checking for uid or unixname conflict %d", level);
        const ADObject rival = !byName ? schema->findExtById(*id, category, ops, own)
                               : !byId ? schema->findExtByName(name, category, ops, own)
                                       : schema->findExtByIdOrName(*id, name, category, ops, own);
        if (rival.isNull()) continue;
        const char* conflict = !byName ? "uid" : !byId ? "unixname" : "uid or unixname";
        LOG(logger, DEBUG,
            "Rejecting %s there is a %s conflict, with the extension object %s, depth %d",
            name.c_str(), conflict, rival.dn().c_str(), level);
        return true;
    }
    return false;
}

}  // namespace zorv
