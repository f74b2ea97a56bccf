#include "base/zones/conflicts.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/object/unix_id.h"
#include "base/zones/profile_batch.h"

namespace zorv {

static LogCategory logger("base.zonehier");

const char* idAttributeOf(std::string_view category) {
    return category == AD_GROUP_CATEGORY ? PN::ZORV_GID : PN::ZORV_UID;
}

UnixIdentity identityFrom(ExtSchema& schema, const ADObject& extension, std::string_view category) {
    const ADObject target;
    const bool isGroup = category == AD_GROUP_CATEGORY;
    target[PN::ZORV_OBJECTCATEGORY] = isGroup ? AD_GROUP_CATEGORY : AD_USER_CATEGORY;
    target[PN::ZORV_EXTENSIONSFILTER] = static_cast<int>(isGroup ? ExtType::group : ExtType::user);
    schema.loadAttributes(extension, target);
    return {getUnixId(target, idAttributeOf(category)), target.getString(PN::ZORV_UNIXNAME)};
}

// Returns an extension object in the zone of `schema`, not one of `own`, that gives the id or the
// name to its target.
static ADObject findRival(ExtSchema& schema, std::string_view category, std::optional<uint32_t> id,
                          const std::string& name, CacheOps ops, GuidList own) {
    if (const ProfileBatch* batch = ProfileBatch::current())
        if (const auto known = batch->findRival(schema, category, id, name, own)) return *known;
    for (;;) {
        ADObject found = name.empty() ? schema.findExtById(*id, category, ops, own)
                         : !id        ? schema.findExtByName(name, category, ops, own)
                                      : schema.findExtByIdOrName(*id, name, category, ops, own);
        if (found.isNull()) return nullptr;
        const UnixIdentity identity = identityFrom(schema, found, category);
        if ((id && identity.id == id) || (!name.empty() && equalNoCase(identity.name, name)))
            return found;
        // It is only named like the object, as the profile of a renamed user may be.
        own.push_back(found.guid());
    }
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
        const ADObject rival =
            findRival(*schema, category, byId ? id : std::nullopt, byName ? name : "", ops, own);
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
