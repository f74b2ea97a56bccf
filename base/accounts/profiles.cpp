#include "base/accounts/profiles.h"

#include <algorithm>
#include <unordered_map>

#include "base/access/profile_variables.h"
#include "base/accounts/profile_helper.h"
#include "base/accounts/profile_marker.h"
#include "base/directory/caching_binding.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/hex.h"
#include "base/foundation/logger.h"
#include "base/zones/hierarchy_reader.h"
#include "base/zones/zone_objects.h"

namespace zorv {
namespace {

LogCategory logger("base.zonehier");

// The container of one kind of profiles in one zone.
struct Container {
    ExtSchemaPtr schema;
    std::string dn{};
    // Nothing when the directory does not return the container.
    std::optional<int64_t> lastUpdate{};
    // The zone that lacks the container.
    ADObject zone{nullptr};

    // The time comes from a console's clock and arrives by replication, so it is never compared
    // with this host's: any other state than the known one is a change.
    std::string state() const {
        return stateStart() + (lastUpdate ? std::to_string(*lastUpdate) : MISSING) + " " + dn;
    }
    // Returns whether one of `states` tells that the zone had this container.
    bool existsIn(const std::vector<std::string>& states) const {
        return std::ranges::any_of(states, [&](const std::string& state) {
            return state.starts_with(stateStart()) && !state.starts_with(stateStart() + MISSING);
        });
    }

private:
    static constexpr char MISSING[] = "none";
    // The zone's GUID stays when the zone gets a new DN.
    std::string stateStart() const { return schema->getZoneName() + " "; }
};

Container readContainer(const ExtSchemaPtr& schema, const std::string& category) {
    static const auto& attributes = *new AttributeList{PN::AD_OBJECTCATEGORY, PN::AD_OBJECTCLASS,
                                                       PN::AD_USNCHANGED, PN::AD_DESCRIPTION};
    const BindingPtr binding = schema->getEnumerationBind(0);
    Container container{schema};
    const auto fetch = [&] {
        container.dn = schema->containerName(category);
        return binding->fetch(container.dn, attributes, CacheOps::none);
    };
    ADObject object = fetch();
    if (!isUsable(object)) {
        // The zone may have been moved or renamed.
        container.zone = schema->refreshZoneDN(binding);
        object = fetch();
    }
    binding->unexpectedDisconnectCheck();
    if (isReadable(object))
        container.lastUpdate = ParseContainerParam(object);
    else if (isUsable(object))
        throw NotFoundException("This host may not read " + container.dn);
    else
        LOG(logger, DEBUG, "container %s not found.", container.dn.c_str());
    return container;
}

// Returns whether the zone of a missing container has left the hierarchy since the agent started,
// when it read `zones`. Otherwise this host may not read the zone.
bool hasLeft(const ZoneHierarchy& zones, const Container& container) {
    const ExtSchemaPtr& joined = zones.getSchema(JOINED_ZONE_LEVEL);
    if (container.schema->getZoneLevel() == COMPUTER_ZONE_LEVEL) {
        if (isUsable(container.zone)) return false;
        // Whoever can read the computer's own extension object would see the zone beside it.
        const ADObject own = joined->fetchExtension(zones.computer(), {}, CacheOps::none);
        return isUsable(own) &&
               equalNoCase(DN::parent(own.dn()), joined->containerName(AD_COMPUTER_CATEGORY));
    }
    const ZoneChain now = readZoneChain(joined);
    return !now.isBroken && std::ranges::none_of(now.contents.levels, [&](const auto& level) {
        return level && level->getZoneName() == container.schema->getZoneName();
    });
}

// Keeps the list of one kind of profiles up to date.
class Population final {
public:
    Population(DSObjectType type, LocalAccountObjectHelper& helper, bool reloadFromAD)
        : m_type(type),
          m_helper(helper),
          m_marker(getLocalAccountMarker(type)),
          m_knownStates(containerStatesOfMarker(m_marker)),
          m_reload(reloadFromAD || ObjectHelper::mustRefresh(m_marker) ||
                   isLocalAcctExpired(m_marker)) {}

    // Sets `changed` or `failed` of `result` when it applies.
    ProfileList run(ZoneProfiles& result) {
        ProfileList cached = profilesOfMarker(m_marker);
        try {
            const std::vector<Container> containers = readContainers();
            std::vector<std::string> states;
            for (const Container& container : containers) states.push_back(container.state());
            if (!m_reload && cached.complete && states == m_knownStates) {
                LOG(logger, DEBUG, "search marker %s is up-to-date", category());
                return cached;
            }
            LOG(logger, DEBUG, "search marker %s will be re-created, reloadFromAD=%d", category(),
                m_reload);
            for (const Container& container : containers) loadLevel(container);
            std::erase_if(m_list.profiles, [&](const ADObject& each) { return !prepare(each); });
            updateSearchMarker(m_type, m_list, states);
            result.changed = true;
            return std::move(m_list);
        } catch (const ZORVException& e) {
            LOG(logger, WARN, "The zones' %s profiles could not be read: %s", category(), e.what());
            result.failed = true;
            cached.complete = false;
            return cached;
        }
    }

private:
    const char* category() const { return m_helper.category().c_str(); }

    std::vector<Container> readContainers() const {
        const ZoneHierarchyPtr zones = loadedZoneHierarchy();
        if (!zones->isComplete()) throw TryAgainException("the zone hierarchy is incomplete");
        if (!zones->isHierarchical()) throw TryAgainException("the zone is not hierarchical");
        std::vector<Container> containers;
        for (const ExtSchemaPtr& schema : zones->schemas()) {
            if (!schema->supportsLocalAccounts()) {
                LOG(logger, DEBUG,
                    "local account management skips %s zone (no Local Acct Mgmt support) at depth "
                    "%d",
                    schema->getSchemaName().c_str(), schema->getZoneLevel());
                continue;
            }
            const Container& container =
                containers.emplace_back(readContainer(schema, m_helper.category()));
            if (!container.lastUpdate) requireAbsence(*zones, container);
        }
        return containers;
    }

    // A zone need not have the container. But one that was deleted looks like one that this host
    // may not read, and without its profiles, accounts would be removed or unlocked.
    void requireAbsence(const ZoneHierarchy& zones, const Container& container) const {
        if (isReadable(container.zone) ? container.existsIn(m_knownStates)
                                       : !hasLeft(zones, container))
            throw NotFoundException(container.dn + " is missing or may not be read");
    }

    CacheOps DecideCacheOps(const Container& container) const {
        const bool unchanged = !m_reload && container.lastUpdate != 0 &&
                               listContains(m_knownStates, container.state(), Case::exact);
        return unchanged ? CacheOps::read | CacheOps::store | CacheOps::neverExpire
                         : without(refreshOps, CacheOps::read);
    }

    void loadLevel(const Container& container) {
        if (!container.lastUpdate) return;
        ExtSchema& schema = *container.schema;
        const BindingPtr binding = schema.getEnumerationBind(0);
        const CacheOps ops = DecideCacheOps(container) | CacheOps::unprepared;
        const PagedObjectList search =
            schema.getEnumerationPagedSearch(m_type, 0, "", ops, Background::no);
        for (;; binding->nextPage(*search, ops)) {
            for (const ADObject& object : search->objects) add(schema, object);
            if (search->done) break;
        }
        // A binding that has lost its controller answers from the cache.
        binding->unexpectedDisconnectCheck();
    }

    void add(ExtSchema& schema, const ADObject& object) {
        const ADObject profile;
        schema.loadAttributes(object, profile);
        const std::string name = profile.getString(PN::ZORV_UNIXNAME);
        if (name.empty()) {
            LOG(logger, WARN, "The profile %s has no name", object.dn().c_str());
            m_list.hasNamelessProfile = true;
            return;
        }
        profile[PN::ZORV_DEPTH] = schema.getZoneLevel();
        const auto [listed, isNew] = m_byName.emplace(name, profile);
        LOG(logger, DEBUG, "%s %s:%s at depth %d", isNew ? "adding" : "merging", category(),
            printableOrHex(name).c_str(), schema.getZoneLevel());
        if (isNew)
            m_list.profiles.push_back(profile);
        else
            m_helper.mergeInheritableAttrs(listed->second, profile);
    }

    // Returns false for a profile that can't be used. One that removes an account needs only its
    // name.
    bool prepare(const ADObject& profile) {
        m_helper.makeLocalAccountObject(profile);
        if (LocalAccountState{profile.getInt(PN::ZORV_STATE, 0)} == LocalAccountState::removed)
            return true;
        const std::string name = profile.getString(PN::ZORV_UNIXNAME);
        if (m_helper.hasRequiredAttrs(profile) && expand(profile)) return true;
        LOG(logger, DEBUG, "ignore incomplete %s:%s", category(), printableOrHex(name).c_str());
        m_list.skippedNames.insert(name);
        return false;
    }

    bool expand(const ADObject& profile) const {
        try {
            expandUserProfile(profile, m_reload ? refreshOps : defaultOps);
            return true;
        } catch (const NotFoundException&) {
            return false;
        }
    }

    const DSObjectType m_type;
    LocalAccountObjectHelper& m_helper;
    const ADObject m_marker;
    const std::vector<std::string> m_knownStates;
    const bool m_reload;
    ProfileList m_list{.complete = true};
    std::unordered_map<std::string, ADObject> m_byName;
};

}  // namespace

ZoneProfiles populateLocalAccounts(bool reloadFromAD) {
    const ZoneKind kind = zoneKind() == ZoneKind::notLoaded ? lastKnownZoneKind() : zoneKind();
    if (kind == ZoneKind::classic) return {};
    LOG(logger, DEBUG, "start populating local accounts, initial reloadFromAD=%d", reloadFromAD);
    ZoneProfiles result;
    result.users =
        Population(DSObjectType_LocalUser, LocalAccountObjectHelper::forUsers(), reloadFromAD)
            .run(result);
    result.groups =
        Population(DSObjectType_LocalGroup, LocalAccountObjectHelper::forGroups(), reloadFromAD)
            .run(result);
    return result;
}

int64_t ParseContainerParam(const ADObject& container) {
    constexpr std::string_view KEY = "lastupdatetime:";
    int64_t time = 0;
    for (const std::string& description : container[PN::AD_DESCRIPTION])
        for (const std::string& item : tokenize(description, ","))
            if (item.starts_with(KEY)) time = stringToInt64(item.substr(KEY.size()));
    LOG(logger, DEBUG, "container %s last update time: %ld", container.dn().c_str(), time);
    return time;
}

}  // namespace zorv
