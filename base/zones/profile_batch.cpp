#include "base/zones/profile_batch.h"

#include <algorithm>
#include <ranges>

#include "base/foundation/config_keys.h"
#include "base/zones/conflicts.h"

namespace zorv {

static thread_local ProfileBatch* innermost = nullptr;

ProfileBatch::ProfileBatch() : m_outer(std::exchange(innermost, this)) {}

ProfileBatch::~ProfileBatch() { innermost = m_outer; }

const ProfileBatch* ProfileBatch::current() { return innermost; }

std::vector<std::string> ProfileBatch::read(const std::vector<std::string>& names,
                                            const ADBindPtr& binding, CacheOps ops, ExtType kind) {
    const std::string_view category = kind == ExtType::group ? AD_GROUP_CATEGORY : AD_USER_CATEGORY;
    if (!m_zones) m_zones = loadedZoneHierarchy();
    std::vector<std::string> targets;
    Identities inherited;
    for (const ExtSchemaPtr& schema : m_zones->schemas() | std::views::reverse) {
        Zone& zone = m_read[{schema.get(), kind}];
        const bool hasExtensions = schema->usesExtensionObjects();
        if (hasExtensions) readRivals(*schema, zone, category, inherited);
        // A remembered answer could be as old as the cache, and the accounts count as fresh.
        for (const ADObject& extension :
             schema->getExtensionObjects(names, binding, ops | CacheOps::noMarker, kind)) {
            if (!isUsable(extension)) continue;
            targets.push_back(hasExtensions ? schema->getTargetDN(extension) : extension.dn());
            zone.byTarget[lower(targets.back())].push_back(extension);
            // An account that is its own extension object inherits nothing from another zone.
            if (!hasExtensions) continue;
            const UnixIdentity identity = identityFrom(*schema, extension, category);
            if (identity.id) inherited.ids.insert(*identity.id);
            if (!identity.name.empty()) inherited.names.insert(identity.name);
        }
    }
    for (const std::string& name : names) {
        if (name.starts_with("<GUID=")) m_guids[kind].insert(Guid::fromExtendedDN(name));
        if (const SID sid(name); !sid.empty()) m_sids[kind].insert(sid.binary());
    }
    return targets;
}

void ProfileBatch::readRivals(ExtSchema& schema, Zone& zone, std::string_view category,
                              const Identities& inherited) {
    std::string tests;
    for (const uint32_t id : inherited.ids)
        if (!zone.byId.contains(id)) tests += schema.makeExtensionIdFilter(id, category);
    for (const std::string& name : inherited.names)
        if (!zone.byName.contains(lower(name)))
            tests += schema.makeExtensionNameFilter(name, category);
    if (tests.empty()) return;

    const ADObjectList rivals =
        schema.findExtensions("(|" + tests + ")", category, CacheOps::unprepared);
    // An entry says that the search has succeeded, and without rivals that the identity is free.
    for (const uint32_t id : inherited.ids) zone.byId.try_emplace(id);
    for (const std::string& name : inherited.names) zone.byName.try_emplace(lower(name));
    for (const ADObject& rival : rivals) {
        const UnixIdentity identity = identityFrom(schema, rival, category);
        if (identity.id)
            if (const auto same = zone.byId.find(*identity.id); same != zone.byId.end())
                same->second.push_back(rival);
        if (const auto same = zone.byName.find(lower(identity.name)); same != zone.byName.end())
            same->second.push_back(rival);
    }
}

const ProfileBatch::Zone* ProfileBatch::zoneOf(const ExtSchema& schema, ExtType kind) const {
    const auto read = m_read.find({&schema, kind});
    return read == m_read.end() ? nullptr : &read->second;
}

bool ProfileBatch::hasReadAllLinksTo(const ADObject& target, ExtType kind) const {
    const auto guids = m_guids.find(kind);
    const auto sids = m_sids.find(kind);
    if (guids == m_guids.end() || sids == m_sids.end() || !guids->second.contains(target.guid()) ||
        !sids->second.contains(target.sid().binary()))
        return false;
    return !target.hasValue(PN::AD_SIDHISTORY) ||
           std::ranges::all_of(target[PN::AD_SIDHISTORY], [&](const std::string& former) {
               return sids->second.contains(SID(former).binary());
           });
}

std::optional<ADObjectList> ProfileBatch::extensionsOf(const ADObject& target,
                                                       const ExtSchema& schema,
                                                       ExtType kind) const {
    const Zone* zone = zoneOf(schema, kind);
    if (!zone || !hasReadAllLinksTo(target, kind)) return std::nullopt;
    std::vector<std::string> links{target.sid().toDN(), target.dn()};
    if (target.hasValue(PN::AD_SIDHISTORY))
        for (const std::string& former : target[PN::AD_SIDHISTORY])
            links.push_back(SID(former).toDN());
    ADObjectList extensions;
    for (const std::string& link : links)
        if (const auto found = zone->byTarget.find(lower(link)); found != zone->byTarget.end())
            extensions.insert(extensions.end(), found->second.begin(), found->second.end());
    return extensions;
}

std::optional<ADObject> ProfileBatch::findRival(const ExtSchema& schema, std::string_view category,
                                                std::optional<uint32_t> id, const std::string& name,
                                                const GuidList& own) const {
    const Zone* zone =
        zoneOf(schema, category == AD_GROUP_CATEGORY ? ExtType::group : ExtType::user);
    if (!zone) return std::nullopt;
    std::vector<const ADObjectList*> owners;
    if (id) {
        const auto same = zone->byId.find(*id);
        if (same == zone->byId.end()) return std::nullopt;
        owners.push_back(&same->second);
    }
    if (!name.empty()) {
        const auto same = zone->byName.find(lower(name));
        if (same == zone->byName.end()) return std::nullopt;
        owners.push_back(&same->second);
    }
    for (const ADObjectList* list : owners)
        for (const ADObject& owner : *list)
            if (!std::ranges::count(own, owner.guid())) return owner;
    return nullptr;
}

}  // namespace zorv
