#include "base/zones/hierarchy_reader.h"

#include <algorithm>
#include <set>

#include "base/directory/bindings.h"
#include "base/directory/own_computer.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/ldap/errors.h"
#include "base/zones/schema_registry.h"
#include "base/zones/zone_objects.h"

namespace zorv {

static LogCategory logger("base.zonehier");

namespace {

class ChainReader final {
public:
    explicit ChainReader(const ExtSchemaPtr& joinedSchema) : m_joined(*joinedSchema) {
        m_chain.contents.levels = {nullptr, joinedSchema};
    }

    ZoneChain read();

private:
    void readComputer();
    void readComputerZone(const ADBindPtr& binding);
    void readParents();
    void addParent(const ADObject& parent);
    int nextLevel() const { return static_cast<int>(m_zones.size()); }
    void noteMissingZone(int level);
    void summarize();

    ExtSchema& m_joined;
    ZoneChain m_chain;
    // The zone of each level.
    ADObjectList m_zones{nullptr, nullptr};
    bool m_lacksComputer = false;
};

void logZone(const char* role, const ADObject& zone) {
    LOG(logger, DEBUG, "%s zone name %s, schema %s", role,
        zone.getString(PN::ZORV_ZONENAME).c_str(), zone.getString(PN::ZORV_SCHEMA).c_str());
}

// Returns null for a zone of the retired format.
ExtSchemaPtr schemaOf(const ADObject& zone, const std::string& spec, int level) {
    ExtSchemaPtr schema = createSchema(spec, zone.dn(), level);
    if (schema) schema->setZoneName(zone.guid().toRealMSString(), false);
    return schema;
}

ZoneChain ChainReader::read() {
    const ADBindPtr binding = m_joined.getExtensionBinding(dcBinding());
    const ADObject zone = m_joined.getZoneObject(binding, refreshOps);
    m_chain.contents.zone = m_zones[JOINED_ZONE_LEVEL] = zone;
    const bool isHierarchical = !zone.isNull() && isHierarchicalType(m_joined.getExtType(zone));
    m_chain.contents.kind = isHierarchical ? ZoneKind::hierarchical : ZoneKind::classic;

    const std::string& format = m_joined.getSchemaName();
    if (!zone.isNull()) {
        logZone("Base", zone);
        readComputerZone(binding);
        readParents();
    } else if (format == AUTO_SCHEMA || format == NULL_SCHEMA) {
        LOG(logger, DEBUG, "No zone object, assuming workstation mode");
    } else {
        throw NotFoundException("Failed to load zone object", 0);
    }
    for (const ExtSchemaPtr& schema : m_chain.contents.levels)
        if (schema) schema->loadSchemaMappings();
    readComputer();
    summarize();
    return m_chain;
}

// The hierarchy is usable without the computer object. A computer with a user profile cannot be
// read at all before the hierarchy is published, since its groups have to be looked up.
void ChainReader::readComputer() {
    try {
        m_chain.contents.computer = findComputer(nullptr, UseCache::yes);
    } catch (const ZORVException& error) {
        LOG(logger, DEBUG, "Cannot read the computer object: %s", error.what());
        m_lacksComputer = isConnectionFailure(error);
    }
}

void ChainReader::readComputerZone(const ADBindPtr& binding) {
    // A failure here ends the load: it is not known whether this host has overrides.
    const ADObject zone = fetchComputerZoneObject(binding, m_chain.contents.zone);
    if (!isUsable(zone)) {
        LOG(logger, DEBUG, "No computer zone");
        return;
    }
    try {
        m_joined.loadZoneSettings(zone);
        const std::string format = zone.getString(PN::ZORV_SCHEMA);
        // A computer zone's marker has no zone version, so that of the format's hierarchical zones
        // is used.
        m_chain.contents.levels[COMPUTER_ZONE_LEVEL] =
            schemaOf(zone, format + (format == STANDARD_SCHEMA ? ":6" : ":7"), COMPUTER_ZONE_LEVEL);
        m_chain.contents.computerZone = m_zones[COMPUTER_ZONE_LEVEL] = zone;
        logZone("Computer", zone);
    } catch (const BadDataException&) {
        LOG(logger, ERROR,
            "The computer zone %s has no known schema: no user or group gets a new Unix identity",
            zone.dn().c_str());
        noteMissingZone(COMPUTER_ZONE_LEVEL);
    }
}

void ChainReader::readParents() {
    ADObject child = m_chain.contents.zone;
    std::set<Guid> seen{child.guid()};
    while (child.hasValue(PN::ZORV_PARENTLINK)) {
        const ADObject parent =
            m_chain.contents.levels.back()->getParentZoneObject(dcBinding(), child, refreshOps);
        if (parent.isNull()) {
            LOG(logger, WARN, "Cannot fetch parent zone of %s", child.toString().c_str());
            return noteMissingZone(nextLevel());
        }
        if (!seen.insert(parent.guid()).second) {
            LOG(logger, WARN, "The parents of zone %s form a circle", parent.dn().c_str());
            m_chain.isBroken = true;
            return;
        }
        addParent(parent);
        child = parent;
    }
}

void ChainReader::addParent(const ADObject& parent) {
    try {
        const std::string spec = makeSchemaSpec(parent.getString(PN::ZORV_SCHEMA), parent);
        if (ExtSchemaPtr schema = schemaOf(parent, spec, nextLevel())) {
            m_chain.contents.levels.push_back(std::move(schema));
            m_zones.push_back(parent);
            logZone("Parent", parent);
        }
        mergeInheritableZoneAttrs(parent, m_chain.contents.zone);
    } catch (const BadDataException&) {
        LOG(logger, WARN, "Unknown schema of zone %s", parent.dn().c_str());
        noteMissingZone(nextLevel());
    }
}

void ChainReader::noteMissingZone(int level) {
    m_chain.isBroken = true;
    if (!m_chain.contents.missingLevel) m_chain.contents.missingLevel = level;
}

void ChainReader::summarize() {
    std::vector<std::string> guids;
    for (const ADObject& zone : m_zones)
        if (!zone.isNull()) guids.insert(guids.begin(), zone.guid().toString());
    m_chain.key = joinStrings(guids, ":");

    const auto blocking = std::ranges::find_if(m_zones, [](const ADObject& zone) {
        return !zone.isNull() && zone.getBool(PN::ZORV_BLOCKGRPINHERITANCE, false);
    });
    m_chain.firstLevelWithoutGroups = static_cast<int>(blocking - m_zones.begin()) + 1;
    m_chain.contents.complete = !m_chain.isBroken && !m_lacksComputer;
}

}  // namespace

ZoneChain readZoneChain(const ExtSchemaPtr& joinedSchema) {
    return ChainReader(joinedSchema).read();
}

}  // namespace zorv
