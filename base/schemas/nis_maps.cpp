/*
 * Holds the table that ties each NIS map to its category, type, container, key attribute, case
 * rule and parser, and answers lookups in it. Lookups return pointers into the constant table,
 * which stay valid for the life of the program. The same rows yield the attribute maps, built once
 * on first use, that relate zone attributes to directory attributes. Parsers whose text repeats
 * the key share the helper at the end, which strips the key or marks the entry invalid.
 */
#include "base/schemas/nis_maps.h"

#include <algorithm>
#include <map>

#include "base/cache/categories.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/schemas/nis_records.h"

namespace zorv {

static LogCategory logger("base.schema.vxq");

namespace {

// An automount entry is in the container of its map.
void nameMapOfEntry(const ADObject& entry) {
    // The name comes from the position in the directory and not from the entry's text: below
    // "CN=auto_home,..." it is "auto_home".
    entry[PN::ZORV_AUTOMOUNTMAPNAME] = DN::cnFromDn(DN::parent(entry.dn()));
}

// A new map also needs:
//
//   - a category and a DSObjectType (cache/categories.h), with a word in `typeWord`
//     (zones/enumeration.cpp)
//   - an attribute list (cache/attribute_lists.h) and a row in cache/category_table.h
//   - an ExtType (zones/ext_type.h)
//   - a row in `NIS_MAPS` of object/object.cpp, which recognises the map's entries
//   - a parser (schemas/nis_records.h), and a test entry in tests/domain/40-nis-maps.ldif
//
// clang-format off
constexpr NisMap NIS_MAPS[] = {
    {AD_NETGROUP_CATEGORY, ExtType::netgroup, PN::FORMAT_NETGROUP_1, "netgroup",
     "_ngrName", "netgroup", "netgroup", Case::exact, parseNetgroup},
    {AD_PROTOCOL_CATEGORY, ExtType::protocol, PN::FORMAT_PROTOCOL_1, "protocols",
     "_protoName", "protocol", "protocol", Case::exact, parseProtocol},
    {AD_RPC_CATEGORY, ExtType::rpc, PN::FORMAT_RPC_1, "rpc",
     "_rpcName", "rpc", "rpc", Case::exact, parseRpc},
    {AD_HOST_CATEGORY, ExtType::host, PN::FORMAT_HOST_1, "hosts",
     "_hostIpaddr", "host", "host", Case::ignored, parseHost},
    {AD_ETHER_CATEGORY, ExtType::ether, PN::FORMAT_ETHER_1, "ethers",
     "_etherName", "ether", "ether", Case::ignored, parseEther},
    {AD_NET_CATEGORY, ExtType::net, PN::FORMAT_NET_1, "networks",
     "_netName", "network", "networks", Case::exact, parseNet},
    {AD_ALIAS_CATEGORY, ExtType::alias, PN::FORMAT_ALIAS_1, "aliases",
     "_aliasName", "alias", "aliases", Case::ignored, parseAlias},
    {AD_SERVICE_CATEGORY, ExtType::service, PN::FORMAT_SERVICE_1, "services",
     "_serviceName", "service", "service", Case::exact, parseService},
    {AD_AUUSER_CATEGORY, ExtType::auUser, PN::FORMAT_AU_USER_1, "audit_user",
     "_auUserName", "audit_user", "audit_user", Case::exact, parseAuUser},
    {AD_PROF_ATTR_CATEGORY, ExtType::profAttr, PN::FORMAT_PROF_ATTR_1, "prof_attr",
     "_profAttrName", "prof_attr", "prof_attr", Case::exact, parseProfAttr},
    {AD_EXEC_ATTR_CATEGORY, ExtType::execAttr, PN::FORMAT_EXEC_ATTR_1, "exec_attr",
     "_execAttrName", "exec_attr", "exec_attr", Case::exact, parseExecAttr},
    {AD_AUTH_ATTR_CATEGORY, ExtType::authAttr, PN::FORMAT_AUTH_ATTR_1, "auth_attr",
     "_authAttrName", "auth_attr", "auth_attr", Case::exact, parseAuthAttr},
    {AD_USER_ATTR_CATEGORY, ExtType::userAttr, PN::FORMAT_USER_ATTR_1, "user_attr",
     "_userAttrName", "user_attr", "user_attr", Case::exact, parseUserAttr},
    {AD_BOOTPARAMS_CATEGORY, ExtType::bootparams, PN::FORMAT_BOOTPARAMS_1, "bootparams",
     "_bootparamsName", "bootparams", "bootparams", Case::ignored, parseBootparams},
    {AD_NETMASK_CATEGORY, ExtType::netmask, PN::FORMAT_NETMASK_1, "netmasks",
     "_netmaskName", "netmask", "netmask", Case::exact, parseNetmask},
    {AD_PRINTER_CATEGORY, ExtType::printer, PN::FORMAT_PRINTER_1, "printers",
     "_printerName", "printer", "printer", Case::exact, parsePrinter},
    {AD_PROJECT_CATEGORY, ExtType::project, PN::FORMAT_PROJECT_1, "project",
     "_projectName", "project", "project", Case::exact, parseProject},
    {AD_AUTOMOUNT_CATEGORY, ExtType::automount, PN::FORMAT_AUTOMOUNT_1, "",
     "_automountKey", "automount", "automount", Case::exact, nameMapOfEntry},
    {AD_AUTO_MAP_CATEGORY, ExtType::automountMap, PN::FORMAT_AUTOMOUNT_MAP_1, "",
     "_automountMapName", "automountMap", "", Case::exact, nullptr},
};
// clang-format on

std::map<ExtType, SchemaAttrMap> makeAttributeMaps() {
    // Each row contributes its key attribute, which is read from `description`, except for
    // automount maps, whose key is their CN.
    std::map<ExtType, SchemaAttrMap> maps;
    for (const NisMap& map : NIS_MAPS)
        maps[map.type][std::string(map.keyAttribute)] = {
            map.type == ExtType::automountMap ? PN::AD_CN : PN::AD_DESCRIPTION};
    // These two lines add to the map that the loop has already filled for automount entries, so
    // the key stays in it.
    maps[ExtType::automount][PN::ZORV_AUTOMOUNTINFO] = {PN::AD_ADMINDESCRIPTION};
    maps[ExtType::automount][PN::ZORV_AUTOMOUNTCOMMENT] = {PN::AD_WWWHOMEPAGE};
    return maps;
}

}  // namespace

// The rows keep the table's order, on which a caller that picks a row by index depends.
std::span<const NisMap> allNisMaps() { return NIS_MAPS; }

const NisMap* findNisMap(std::string_view category) {
    // The comparison is exact and case-sensitive, and looks at the category alone.
    const auto* found = std::ranges::find(NIS_MAPS, category, &NisMap::category);
    return found == std::end(NIS_MAPS) ? nullptr : found;
}

const NisMap* findNisMap(ExtType type) {
    // No two rows share a type, so the first match is the only one. A second row with the same
    // type would never be found here, and both rows would share one attribute map.
    const auto* found = std::ranges::find(NIS_MAPS, type, &NisMap::type);
    return found == std::end(NIS_MAPS) ? nullptr : found;
}

const SchemaAttrMap& attributeMapOf(const NisMap& map) {
    // The maps are built by the first call and never deleted, so references to them stay valid
    // even while static objects are destroyed at exit.
    static const auto& maps = *new auto(makeAttributeMaps());
    // `at` throws for an unknown type. That cannot happen for a row of the table, since
    // makeAttributeMaps makes a map for each row.
    return maps.at(map.type);
}

// A category that is not a NIS map at all also gives false.
bool allowsWildcards(std::string_view category) {
    return category == AD_NETGROUP_CATEGORY || category == AD_HOST_CATEGORY ||
           category == AD_ETHER_CATEGORY;
}

// On a mismatch `tokens` stays as it was, so a caller must look at the mark and not at the number
// of tokens. With the key "www", {"www", "80/tcp"} becomes {"80/tcp"}, while {"WWW", "80/tcp"} is
// refused, because the comparison is exact whatever the map's case rule says. Only the token is
// trimmed, not `name`.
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
        // Success leaves here. Both failures above run on to the mark below.
        return;
    }
    // Nothing in this function clears the mark, so an entry that was marked earlier stays invalid
    // even when its key is right.
    entry[PN::ZORV_NSSENTRYINVALID] = true;
}

}  // namespace zorv
