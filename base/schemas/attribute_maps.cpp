#include "base/schemas/attribute_maps.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/schemas/zone_format.h"
#include "base/zones/ext_attr_map.h"

namespace zorv {

static LogCategory logger("base.schema.vxq");

namespace {

SchemaAttrMapping asItem(std::string name) {
    return {.name = std::move(name), .keywordItem = true};
}

SchemaAttrMapping asStatusItem(std::string name) {
    return {.name = std::move(name), .keywordItem = true, .targetHeld = true};
}

SchemaAttrMapping unixNameMapping(int version) {
    return version < FIRST_HIERARCHICAL_VERSION ? SchemaAttrMapping{PN::AD_CN}
                                                : asItem(item::LOGIN);
}

void addExtended(SchemaAttrMap& map, const ExtAttrMap::Entry& entry) {
    map[std::string(entry.attribute)] = {
        .name = std::string(entry.key), .keywordItem = true, .multiValued = entry.listValued};
}

enum class Accounts { directory, local };

// A new attribute of users also goes into config_keys.h, and into the lists of three files:
// user_helper.cpp, or parent zones don't pass it on; user_preparation.cpp, or a cached user keeps a
// value that the zone no longer has; and profile_helper.cpp, for local users. AIX and HP-UX
// attributes go into ExtAttrMap alone.
SchemaAttrMap passwdAttributes(Accounts accounts) {
    SchemaAttrMap map = {
        {PN::ZORV_UNIXNAME, asItem(item::LOGIN)}, {PN::ZORV_UID, asItem(item::UID)},
        {PN::ZORV_GID, asItem(item::GID)},        {PN::ZORV_HOMEDIRECTORY, asItem("home")},
        {PN::ZORV_LOGINSHELL, asItem("shell")},   {PN::ZORV_GECOS, asItem("gecos")},
    };
    for (const ExtAttrMap* extended : {&ExtAttrMap::aixUserAttrs(), &ExtAttrMap::hpuxUserAttrs()})
        for (const ExtAttrMap::Entry& entry : *extended)
            if (!entry.localOnly || accounts == Accounts::local) addExtended(map, entry);
    return map;
}

SchemaAttrMap groupFileAttributes() {
    SchemaAttrMap map = {{PN::ZORV_UNIXNAME, asItem(item::LOGIN)},
                         {PN::ZORV_GID, asItem(item::GID)}};
    for (const ExtAttrMap::Entry& entry : ExtAttrMap::aixGroupAttrs()) addExtended(map, entry);
    return map;
}

}  // namespace

SchemaAttrMap userAttributeMap(int version) {
    SchemaAttrMap map = passwdAttributes(Accounts::directory);
    map[PN::ZORV_UNIXNAME] = unixNameMapping(version);
    map.insert({
        {PN::ZORV_SHELLENABLED, asItem("unix_enabled")},
        {PN::ZORV_PARENTLINK, asItem(item::PARENT_LINK)},
        {PN::ZORV_ALTKEY, asItem(item::ALT_GUID)},
        {PN::ZORV_UPN, asItem(item::UPN)},
        {PN::ZORV_FOREIGN, asItem("foreign")},
        {PN::ZORV_ALTPASSWORDHASH, asItem(item::ALT_PASSWORD_HASH)},
    });
    return map;
}

SchemaAttrMap groupAttributeMap(int version) {
    for (const ExtAttrMap::Entry& entry : ExtAttrMap::aixGroupAttrs())
        LOG(logger, TRACE, "vxqSchema: add m_groupAttributes[%s] = %s",
            std::string(entry.attribute).c_str(), std::string(entry.key).c_str());
    SchemaAttrMap map = groupFileAttributes();
    map[PN::ZORV_UNIXNAME] = unixNameMapping(version);
    map[PN::ZORV_PARENTLINK] = asItem(item::PARENT_LINK);
    map[PN::ZORV_REQUIRED] = asItem("required");
    return map;
}

SchemaAttrMap computerAttributeMap() {
    return {
        {PN::ZORV_COMPUTERENABLED, asItem("unix_enabled")},
        {PN::ZORV_CPU, asItem("cpus")},
        {PN::ZORV_PARENTLINK, asItem(item::PARENT_LINK)},
        {PN::ZORV_VERSION, asItem("agentVersion")},
        {PN::ZORV_WORKFLOW, asItem("workflowVersion")},
        {PN::ZORV_PREFERREDSITE, asStatusItem("PreferredSite")},
        {PN::ZORV_SUBNETSITE, asStatusItem("SubnetSite")},
        {PN::ZORV_JOINTIME, asStatusItem("JoinTime")},
        {PN::ZORV_CURRENTDC, asStatusItem("CurrentDC")},
        {PN::ZORV_CURRENTCONNECTOR, asStatusItem("CurrentConnector")},
        {PN::ZORV_QUORADPROCESSELAPSETIME, asStatusItem("QuoradProcessElapseTime")},
        {PN::ZORV_COMPUTERUPTIME, asStatusItem("ComputerUpTime")},
        {PN::ZORV_DCUPDATETIME, asStatusItem("DCUpdateTime")},
        {PN::ZORV_CONNECTORUPDATETIME, asStatusItem("ConnectorUpdateTime")},
    };
}

SchemaAttrMap zoneAttributeMap() {
    return {
        {PN::ZORV_ZONENAME, {PN::AD_NAME}},
        {PN::ZORV_SCHEMA, asItem("schema")},
        {PN::ZORV_ZONE_NISDOMAIN, asItem("nisdomain")},
        {PN::ZORV_ZONEPWSYNC, asItem("pwsync")},
        {PN::ZORV_UIDNEXT, asItem("uidnext")},
        {PN::ZORV_GIDNEXT, asItem("gidnext")},
        {PN::ZORV_DEFAULTSHELL, asItem("defaultshell")},
        {PN::ZORV_DEFAULTHOME, asItem("defaulthome")},
        {PN::ZORV_DEFAULTGID, asItem("defaultgid")},
        {PN::ZORV_GROUPMEMBERSHIP, asItem("groupmembership")},
        {PN::ZORV_MASTERDC, asItem("masterdc")},
        {PN::ZORV_BLOCKGRPINHERITANCE, asItem("block.parent.zgroup")},
        {PN::ZORV_PARENTLINK, asItem(item::PARENT_LINK)},
        {PN::ZORV_ZONECLOUDURL, asItem("cloudurl")},
        {PN::ZORV_ZONETENANTID, asItem("tenantid")},
    };
}

SchemaAttrMap localUserAttributeMap() {
    SchemaAttrMap map = passwdAttributes(Accounts::local);
    map[PN::ZORV_STATE] = asItem("profileflag");
    return map;
}

SchemaAttrMap localGroupAttributeMap() {
    SchemaAttrMap map = groupFileAttributes();
    map[PN::ZORV_STATE] = asItem("profileflag");
    map[PN::ZORV_MEMBERS] = {
        .name = "member", .keywordItem = true, .multiValued = true, .separators = ","};
    return map;
}

}  // namespace zorv
