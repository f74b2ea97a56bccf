#include "base/zones/zone_helpers.h"

#include "base/directory/caches.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/zones/hierarchy.h"

namespace zorv {

static LogCategory logger("base.objecthelper.ext");

ContainerObjectHelper& ContainerObjectHelper::instance() {
    static auto& helper = *new ContainerObjectHelper;
    return helper;
}

ZoneObjectHelper& ZoneObjectHelper::instance() {
    static auto& helper = *new ZoneObjectHelper;
    return helper;
}

void ZoneObjectHelper::prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) {
    if (fresh.isNegative()) return;
    getZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL)->loadZoneSettings(fresh);
    ObjectHelper::prepare(fresh, previous, ops);
}

// Only the extension objects that belong into the index have this attribute.
static constexpr char ZONE_DEPTH[] = "_zoneDepth";

static std::string indexKey(int depth, ExtType type, const std::string& target) {
    return std::to_string(depth) + ':' + std::to_string(static_cast<int>(type)) + ':' + target;
}

// Empty for an object that is not indexed.
static std::string indexKey(const ADObject& extension) {
    const int depth = extension.getInt(ZONE_DEPTH, -1);
    const std::string target = extension.getString(PN::ZORV_MANAGEDBY);
    if (depth < 0 || target.empty()) return {};
    return indexKey(depth, appliedExtType(extension), target);
}

ExtensionObjectHelper& ExtensionObjectHelper::instance() {
    static auto& helper = *new ExtensionObjectHelper;
    return helper;
}

// Returns whether the index leads to another extension object for the same target. A target that
// has two in one zone would otherwise get its data from whichever was read last.
bool ExtensionObjectHelper::isIndexedByAnother(const ADObject& extension) {
    const std::string key = indexKey(extension);
    const Guid known = key.empty() ? Guid() : m_index.get(key);
    if (known.isNull() || known == extension.guid()) return false;
    const ADObject other = dcCache().fetch(known);
    return isUsable(other) && indexKey(other) == key;
}

Guid ExtensionObjectHelper::indexOf(const ADObject& target, int zoneDepth) {
    const ExtType type = wantedExtType(target);
    std::string key = indexKey(zoneDepth, type, target.sid().toDN());
    LOG(logger, TRACE, "ExtObjHelper indexOf 1: %s", key.c_str());
    Guid guid = m_index.get(key);
    if (guid.isNull()) {
        key = indexKey(zoneDepth, type, target.dn());
        guid = m_index.get(key);
    }
    LOG(logger, TRACE, "ExtObjHelper indexOf:%s returns guid:%s", key.c_str(),
        guid.isNull() ? "<NULL>" : guid.toString().c_str());
    return guid;
}

void ExtensionObjectHelper::prepare(ADObject& fresh, const ADObject& previous, CacheOps) {
    if (fresh.isNegative()) return;
    // An unchanged object has inherited its depth and index mark from the cached copy, but the
    // hierarchy may have changed since.
    fresh.erase(ZONE_DEPTH);
    fresh.setIndexed(false);

    const auto zones = getZoneHierarchy();
    const int depth = zones->getZoneDepth(fresh);
    if (depth < 0) return;
    ExtSchema& schema = *zones->getSchema(depth);
    schema.markExtensionsApplied(fresh);
    if (appliedExtType(fresh) == ExtType::none) {
        LOG(logger, DEBUG, "Unknown extension type, name: %s, category: %s, displayName: %s.",
            fresh.dn().c_str(), fresh.category().c_str(),
            fresh.getString(PN::AD_DISPLAYNAME).c_str());
        return;
    }
    // The target is read anew, since a link by DN can change while uSNChanged stays the same.
    fresh.erase(PN::ZORV_MANAGEDBY);
    fresh[PN::ZORV_MANAGEDBY] = schema.getTargetDN(fresh);
    // The index leads to a user's first identity, never to a further one.
    if (schema.fetchCramValue(fresh, PN::AD_ALTGUID).empty()) fresh[ZONE_DEPTH] = depth;
    if (isIndexedByAnother(fresh)) fresh.erase(ZONE_DEPTH);
    if (!fresh.adUsnChanged(previous) && indexKey(fresh) == indexKey(previous))
        fresh.setIndexed(previous.isIndexed());
}

bool ExtensionObjectHelper::expired(const ADObject& cached, CacheOps ops) {
    static constexpr struct {
        std::string_view container, category;
    } EXTENDED[] = {{"CN=Users,", AD_USER_CATEGORY},
                    {"CN=Groups,", AD_GROUP_CATEGORY},
                    {"CN=Computers,", AD_COMPUTER_CATEGORY}};

    const std::string parent = DN::parent(cached.dn());
    const ObjectHelper* ages = nullptr;
    for (const auto& kind : EXTENDED)
        if (parent.starts_with(kind.container)) ages = helperForCategory(kind.category);
    if (!ages) ages = this;
    return expired(cached, ages->getExpireAge(), ages->getRefreshAge(), ops);
}

void ExtensionObjectHelper::index(const ADObject& extension) {
    const std::string key = indexKey(extension);
    if (key.empty()) return;
    LOG(logger, TRACE, "Indexing extension object: %s key=%s", extension.dn().c_str(), key.c_str());
    m_index.put(key, extension.guid());
}

void ExtensionObjectHelper::clearIndexes(const ADObject& extension) {
    const std::string key = indexKey(extension);
    if (key.empty()) return;
    LOG(logger, TRACE, "Clearing extension index for: %s key=%s", extension.dn().c_str(),
        key.c_str());
    m_index.erase(key, extension.guid());
}

}  // namespace zorv
