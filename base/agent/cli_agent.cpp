#include "base/agent/cli_agent.h"

#include "base/agent/agent.h"
#include "base/cache/no_cache_mode.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"
#include "base/zones/hierarchy.h"
#include "base/zones/schema_registry.h"

namespace zorv {

namespace {

LogCategory logger("cli.common");

void configure(const ADBinding& binding, const CliZone& zone) {
    const std::string domain = lower(binding.getDomain());
    const std::string preWin2kHost = loadSettingWithDefault("prew2k.host", "");
    const std::pair<std::string, std::string> settings[] = {
        {"prew2k.host", preWin2kHost},
        {"site", binding.getSite()},
        {"domain", domain},
        {"zone", zone.zone},
        {"zonename", zone.zoneName},
        {"dc." + domain, lower(binding.getServer())},
        {"schema", zone.schema},
    };
    Props().setProperty(PN::KSET_FILES_DISABLED, "true");
    for (const auto& [name, value] : settings) Props().setProperty(PN::KSET_ + name, value);
    if (preWin2kHost.empty()) Props().setProperty(PN::QUORAD_KRB5_SEND_NETBIOS_NAME, "false");
    Props().setProperty(PN::QUORAD_CACHE_DISABLE, "true");
    Props().setProperty(PN::XR_ENABLED, "true");
    NoCacheMode::reset();
}

// Makes the SFU schema read its NIS domain from the directory, because a host that has not joined
// the zone lacks the setting "sfudomain".
void loadSfuMappings(const ADBindPtr& binding, const CliZone& zone) {
    const ExtSchemaPtr schema = createSchema(zone.schema, zone.zoneName, JOINED_ZONE_LEVEL);
    schema->setZoneName(zone.zone, /*clearContainer=*/false);
    schema->loadSchemaMappings(binding);
}

}  // namespace

void CreateCLIAgent(const std::shared_ptr<ADBinding>& binding, const CliZone& zone,
                    const std::string& ccacheName) {
    try {
        configure(*binding, zone);
        ADAgent* agent = ADAgent::getAgent(/*create=*/true, /*daemon=*/false);
        if (substringBefore(zone.schema, ":") == SFU_SCHEMA) loadSfuMappings(binding, zone);
        agent->setCredentialCache(ccacheName);
        agent->start();
        agent->updateDomainInfoMap();
    } catch (const ZORVException& e) {
        LOG(logger, WARN, "Agent creation failed: %s", e.what());
        throw;
    }
}

}  // namespace zorv
