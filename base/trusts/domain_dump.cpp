#include "base/trusts/domain_dump.h"

#include <utility>
#include <vector>

#include "base/foundation/logger.h"
#include "base/trusts/forest_trust_info.h"
#include "base/zones/hierarchy.h"
#include "base/zones/schema_registry.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.domaininfo");

// Returns the prefix that the zones give the Unix ids of the domain; empty when there is none.
std::string prefixIdOf(const DomainInfo& entry) {
    try {
        const ZoneHierarchyPtr zones = getZoneHierarchy();
        const ExtSchemaPtr& schema = zones->getSchema(JOINED_ZONE_LEVEL);
        if (schema->getSchemaName() != AUTO_SCHEMA) return zones->getDomainIdFromMap(entry.name);
        return std::to_string(schema->getDomainPrefixId(entry.sid, entry.name));
    } catch (const ZORVException&) {
        return {};
    }
}

std::vector<std::pair<const char*, std::string>> factsOf(const DomainInfo& entry) {
    std::vector<std::pair<const char*, std::string>> facts = {
        {"CN", entry.name},
        {"SID", entry.sid.toMSString()},
        {"TRUST_ATTRS", VS("0x%x", entry.trustAttributes)},
        {"TRUST_DIRECTION", std::to_string(static_cast<int>(entry.trustDirection))},
        {"TRUST_TYPE", std::to_string(static_cast<int>(entry.trustType))},
        {"NTLM NAME", entry.ntlmName},
        {"LOCAL FOREST", entry.foreign ? "NO" : "YES"},
    };
    if (std::string id = prefixIdOf(entry); !id.empty())
        facts.emplace_back("PREFIX ID", std::move(id));
    return facts;
}

// Returns a dump of the forest's UPN suffixes; empty when the entry has no readable forest trust
// information.
std::string suffixesOf(const DomainInfo& entry) {
    if (entry.forestTrustInfo.empty()) return {};
    try {
        return TrustForestTrustInfo(entry.forestTrustInfo).dump();
    } catch (const BadDataException&) {
        return {};
    }
}

}  // namespace

void DumpDomainList(const char* message, const std::string& name, const DomainList& list) {
    if (!logger.isLevelEnabled(Logger::DEBUG)) return;
    LOG(logger, DEBUG, "%s %s (size=%zu)", message, name.c_str(), list.size());
    for (const DomainInfo& entry : list) {
        LOG(logger, DEBUG, "%s", entry.dn.c_str());
        for (const auto& [label, value] : factsOf(entry))
            LOG(logger, DEBUG, "    %-28s = %s", label, value.c_str());
        if (const std::string suffixes = suffixesOf(entry); !suffixes.empty())
            LOG(logger, DEBUG, "%s", suffixes.c_str());
    }
}

std::string DumpDomainListToString(std::string_view header, const DomainList& list) {
    std::string text(header);
    for (const DomainInfo& entry : list) {
        text += "\n" + entry.dn;
        for (const auto& [label, value] : factsOf(entry))
            text += VS("\n    %-27s = %s", label, value.c_str());
        text += suffixesOf(entry);
    }
    return text;
}

std::string getDomainListText(std::string_view prefix) {
    return DumpDomainListToString(prefix, *getDomainList()) + "\n";
}

}  // namespace zorv
