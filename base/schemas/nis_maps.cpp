#include "base/schemas/nis_maps.h"

#include <algorithm>
#include <map>

#include "base/cache/categories.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"

namespace zorv {

static LogCategory logger("base.schema.vxq");

namespace {

// clang-format off
constexpr NisMap NIS_MAPS[] = {
    {AD_NETGROUP_CATEGORY,   ExtType::netgroup,     "$ZorvNetgroupVersion1",     "netgroup",   "_ngrName"},
    {AD_PROTOCOL_CATEGORY,   ExtType::protocol,     "$ZorvProtocolVersion1",     "protocols",  "_protoName"},
    {AD_RPC_CATEGORY,        ExtType::rpc,          "$ZorvRpcVersion1",          "rpc",        "_rpcName"},
    {AD_HOST_CATEGORY,       ExtType::host,         "$ZorvHostVersion1",         "hosts",      "_hostIpaddr"},
    {AD_ETHER_CATEGORY,      ExtType::ether,        "$ZorvEtherVersion1",        "ethers",     "_etherName"},
    {AD_NET_CATEGORY,        ExtType::net,          "$ZorvNetVersion1",          "networks",   "_netName"},
    {AD_ALIAS_CATEGORY,      ExtType::alias,        "$ZorvAliasVersion1",        "aliases",    "_aliasName"},
    {AD_SERVICE_CATEGORY,    ExtType::service,      "$ZorvServiceVersion1",      "services",   "_serviceName"},
    {AD_AUUSER_CATEGORY,     ExtType::auUser,       "$ZorvAuUserVersion1",       "audit_user", "_auUserName"},
    {AD_PROF_ATTR_CATEGORY,  ExtType::profAttr,     "$ZorvProfAttrVersion1",     "prof_attr",  "_profAttrName"},
    {AD_EXEC_ATTR_CATEGORY,  ExtType::execAttr,     "$ZorvExecAttrVersion1",     "exec_attr",  "_execAttrName"},
    {AD_AUTH_ATTR_CATEGORY,  ExtType::authAttr,     "$ZorvAuthAttrVersion1",     "auth_attr",  "_authAttrName"},
    {AD_USER_ATTR_CATEGORY,  ExtType::userAttr,     "$ZorvUserAttrVersion1",     "user_attr",  "_userAttrName"},
    {AD_BOOTPARAMS_CATEGORY, ExtType::bootparams,   "$ZorvBootparamsVersion1",   "bootparams", "_bootparamsName"},
    {AD_NETMASK_CATEGORY,    ExtType::netmask,      "$ZorvNetmaskVersion1",      "netmasks",   "_netmaskName"},
    {AD_PRINTER_CATEGORY,    ExtType::printer,      "$ZorvPrinterVersion1",      "printers",   "_printerName"},
    {AD_PROJECT_CATEGORY,    ExtType::project,      "$ZorvProjectVersion1",      "project",    "_projectName"},
    {AD_AUTOMOUNT_CATEGORY,  ExtType::automount,    "$ZorvAutomountVersion1",    "",           "_automountKey"},
    {AD_AUTO_MAP_CATEGORY,   ExtType::automountMap, "$ZorvAutomountMapVersion1", "",           "_automountMapName"},
};
// clang-format on

std::map<ExtType, SchemaAttrMap> makeAttributeMaps() {
    std::map<ExtType, SchemaAttrMap> maps;
    for (const NisMap& map : NIS_MAPS)
        maps[map.type][std::string(map.keyAttribute)] = {
            map.type == ExtType::automountMap ? PN::AD_CN : PN::AD_DESCRIPTION};
    maps[ExtType::automount][PN::ZORV_AUTOMOUNTINFO] = {PN::AD_ADMINDESCRIPTION};
    maps[ExtType::automount][PN::ZORV_AUTOMOUNTCOMMENT] = {PN::AD_WWWHOMEPAGE};
    return maps;
}

}  // namespace

const NisMap* findNisMap(std::string_view category) {
    const auto* found = std::ranges::find(NIS_MAPS, category, &NisMap::category);
    return found == std::end(NIS_MAPS) ? nullptr : found;
}

const NisMap* findNisMap(ExtType type) {
    const auto* found = std::ranges::find(NIS_MAPS, type, &NisMap::type);
    return found == std::end(NIS_MAPS) ? nullptr : found;
}

const SchemaAttrMap& attributeMapOf(const NisMap& map) {
    static const auto& maps = *new auto(makeAttributeMaps());
    return maps.at(map.type);
}

void takeOutKeyFromValue(const ADObject& entry, std::string_view name,
                         std::vector<std::string>& tokens, const char* kind) {
    const std::string dn = entry.getString(PN::ZORV_DN);
    if (tokens.empty()) {
        LOG(logger, WARN, "Badly formatted %s object \"%s\": Empty adminDescription", kind,
            dn.c_str());
    } else if (const std::string first = trim(tokens.front()); first != name) {
        LOG(logger, WARN,
            "Badly formatted %s object \"%s\": The name is not included in value part name %s in "
            "key, name %s in value.",
            kind, dn.c_str(), std::string(name).c_str(), first.c_str());
    } else {
        tokens.erase(tokens.begin());
        return;
    }
    entry[PN::ZORV_NSSENTRYINVALID] = true;
}

}  // namespace zorv
