#include "tests/agent_console/map_entries.h"

#include <arpa/inet.h>
#include <netinet/ether.h>

#include <algorithm>

#include "base/nameservice/map_finders.h"
#include "base/nameservice/netgroups.h"
#include "base/nameservice/nis_map_helper.h"
#include "base/nameservice/schema_search_data.h"
#include "base/nameservice/session_data.h"
#include "base/object/unix_id.h"
#include "tests/agent_console/account_entries.h"

namespace zorv {

namespace {

using Texts = std::vector<std::string>;
using Entry = const ADObject&;
using Key = const std::string&;

// The lines.

std::string withAliases(const std::string& name, int width, const std::string& value,
                        const ADAttribute& aliases) {
    std::string line = VS("%-*s %s", width, name.c_str(), value.c_str());
    for (const std::string& alias : aliases) line += " " + alias;
    return line;
}

// The attributes with this prefix and these endings.
std::string fields(Entry entry, const std::string& prefix, const Texts& endings,
                   const char* separator = ":") {
    Texts values;
    for (const std::string& ending : endings)
        values.push_back(joinStrings(entry[prefix + ending], ","));
    return joinStrings(values, separator);
}

// "10.1" is 10.1.0.0.
std::string wholeNetwork(std::string number) {
    while (std::ranges::count(number, '.') < 3) number += ".0";
    return number;
}

// Empty when the text is no address.
std::string canonicalAddress(const std::string& text) {
    const int family = text.find(':') == text.npos ? AF_INET : AF_INET6;
    in6_addr address;
    char canonical[INET6_ADDRSTRLEN];
    if (inet_pton(family, text.c_str(), &address) != 1) return {};
    return inet_ntop(family, &address, canonical, sizeof canonical);
}

std::string protocolLine(Entry entry) {
    return withAliases(entry["_protoName"], 21, entry["_protoNumber"], entry["_protoAliases"]);
}

std::string rpcLine(Entry entry) {
    const ADAttribute& aliases = entry["_rpcAliases"];
    return withAliases(entry["_rpcName"], 15,
                       entry.getString("_rpcNumber") + (aliases.empty() ? "" : " "), aliases);
}

std::string networkLine(Entry entry) {
    return withAliases(entry["_netName"], 21, wholeNetwork(entry.getString("_netNet")),
                       entry["_netAliases"]);
}

std::string serviceLine(Entry entry) {
    return withAliases(entry["_serviceName"], 21, fields(entry, "_service", {"Port", "Proto"}, "/"),
                       entry["_serviceAliases"]);
}

std::string hostLine(Entry entry) {
    return withAliases(canonicalAddress(trim(entry.getString("_hostIpaddr"))), 15,
                       entry["_hostName"], entry["_hostAliases"]);
}

std::string etherLine(Entry entry) {
    const std::string written = entry.getString("_etherAddr");
    const ether_addr* address = ether_aton(written.c_str());
    return (address ? ether_ntoa(address) : written) + " " + entry.getString("_etherName");
}

std::string aliasLine(Entry entry) {
    return VS("%-15s %s", (entry.getString("_aliasName") + ":").c_str(),
              joinComma(entry["_aliasMembers"]).c_str());
}

std::string netgroupLine(Entry entry) {
    expandTriples(entry);
    std::string line = VS("%-21s", entry.getString("_ngrName").c_str());
    for (const std::string& triple : entry["_ngrAllTriples"])
        line += triple.starts_with("(,") ? " ( " + triple.substr(1) : " " + triple;
    return line;
}

// The look-ups.

ADObject byNameOrAlias(DSObjectType type, Key key, const std::string& prefix) {
    return NisMapObjectHelper::instance(type).findNSSObjectByNameOrAlias(
        key, prefix + "Name", prefix + "Aliases", defaultOps);
}

template <DSObjectType type>
ADObjectList byKey(Key key) {
    return {NisMapObjectHelper::instance(type).findNSSObjectByKey(key, defaultOps)};
}

ADObjectList user(Key key) {
    const auto uid = parseUnixId(key);
    return {uid ? findUserByUID(*uid)
                : findUserByName(key, defaultOps, ForeignUser::no, UnixOnly::yes)};
}

ADObjectList group(Key key) {
    const auto gid = parseUnixId(key);
    return {gid ? findGroupByGID(*gid, PrivateGroups::include)
                : findGroupByName(key, PrivateGroups::include)};
}

ADObjectList protocol(Key key) {
    const auto number = parseNumber<int>(key);
    return {number ? findProtocolByNumber(*number)
                   : byNameOrAlias(DSObjectType_Protocol, key, "_proto")};
}

ADObjectList rpc(Key key) {
    const auto number = parseNumber<int>(key);
    return {number ? findRpcByNumber(*number) : byNameOrAlias(DSObjectType_Rpc, key, "_rpc")};
}

ADObjectList network(Key key) {
    if (key.find_first_not_of("0123456789.") != key.npos)
        return {byNameOrAlias(DSObjectType_Net, key, "_net")};
    for (std::string number = wholeNetwork(key);; number.resize(number.size() - 2))
        if (const ADObject found = findNetByAddr(number);
            isUsable(found) || !number.ends_with(".0"))
            return {found};
}

ADObjectList service(Key key) {
    const std::string name = substringBefore(key, "/");
    const std::string protocol = key.substr(std::min(name.size() + 1, key.size()));
    const auto port = parseNumber<int>(name);
    return {port ? findServiceByPort(*port, protocol) : findServiceByName(name, protocol)};
}

ADObjectList host(Key key) {
    return {canonicalAddress(key).empty() ? findHostByName(key) : findHostByAddr(key)};
}

ADObjectList ether(Key key) {
    return {ether_aton(key.c_str()) ? findEtherByAddr(key) : findEtherByKey(key)};
}

ADObjectList netgroup(Key key) { return {findNetgroupByName(key)}; }

ADObjectList project(Key key) {
    const auto id = parseNumber<int>(key);
    return id ? ADObjectList{findProjectById(*id)} : byKey<DSObjectType_Project>(key);
}

ADObjectList printer(Key key) {
    const ADObjectList named = byKey<DSObjectType_Printer>(key);
    return {isUsable(named[0]) ? named[0] : findPrinterByAlias(key)};
}

ADObjectList execAttr(Key key) {
    Texts parts = splitChar(key, ':');
    parts.resize(4);
    const auto [name, policy, type, id] = std::tie(parts[0], parts[1], parts[2], parts[3]);
    if (id.empty()) return findExecAttrByName(name, policy, type);
    return name.empty() ? findExecAttrById(id, policy, type)
                        : findExecAttrByNameAndId(name, id, policy, type);
}

struct Map {
    std::string_view name;
    DSObjectType type;
    ADObjectList (*find)(Key);
    std::string (*lineOf)(Entry);
};

// clang-format off
const Map MAPS[] = {
    {"passwd", DSObjectType_User, user, passwdEntry},
    {"group", DSObjectType_Group, group, groupEntry},
    {"protocols", DSObjectType_Protocol, protocol, protocolLine},
    {"rpc", DSObjectType_Rpc, rpc, rpcLine},
    {"networks", DSObjectType_Net, network, networkLine},
    {"services", DSObjectType_Service, service, serviceLine},
    {"hosts", DSObjectType_Host, host, hostLine},
    {"ethers", DSObjectType_Ether, ether, etherLine},
    {"aliases", DSObjectType_Alias, byKey<DSObjectType_Alias>, aliasLine},
    {"netgroup", DSObjectType_Netgroup, netgroup, netgroupLine},
    {"audit_user", DSObjectType_AuUser, byKey<DSObjectType_AuUser>,
     [](Entry e) { return fields(e, "_auUser", {"Name", "Always", "Never"}); }},
    {"prof_attr", DSObjectType_ProfAttr, byKey<DSObjectType_ProfAttr>,
     [](Entry e) { return fields(e, "_profAttr", {"Name", "Res1", "Res2", "Desc", "Attr"}); }},
    {"exec_attr", DSObjectType_ExecAttr, execAttr,
     [](Entry e) { return fields(e, "_execAttr",
                                 {"Name", "Policy", "Type", "Res1", "Res2", "Id", "Attr"}); }},
    {"auth_attr", DSObjectType_AuthAttr, byKey<DSObjectType_AuthAttr>,
     [](Entry e) { return fields(e, "_authAttr",
                                 {"Name", "Res1", "Res2", "ShortDesc", "LongDesc", "Attr"}); }},
    {"user_attr", DSObjectType_UserAttr, byKey<DSObjectType_UserAttr>,
     [](Entry e) { return fields(e, "_userAttr", {"Name", "Qualifier", "Res1", "Res2", "Attr"}); }},
    {"project", DSObjectType_Project, project,
     [](Entry e) { return fields(e, "_project",
                                 {"Name", "Projid", "Comment", "Users", "Groups", "Attr"}); }},
    {"bootparams", DSObjectType_Bootparams, byKey<DSObjectType_Bootparams>,
     [](Entry e) { return fields(e, "_bootparams", {"Name", "Desc"}, " "); }},
    {"netmasks", DSObjectType_Netmask, byKey<DSObjectType_Netmask>,
     [](Entry e) { return fields(e, "_netmask", {"Name", "Mask"}, " "); }},
    {"printers", DSObjectType_Printer, printer,
     [](Entry e) { return e.getString("_printerDesc"); }},
};
// clang-format on

const Map& mapNamed(const std::string& name) {
    const Map* map = std::ranges::find(MAPS, name, &Map::name);
    if (map == std::end(MAPS)) throw BadDataException("Unknown map " + name);
    return *map;
}

bool isAutomountMap(const std::string& name) { return name.starts_with("auto"); }
std::string automountLine(Entry entry) { return fields(entry, "_automount", {"Key", "Info"}, " "); }

template <class Next>
Texts linesUntilEnd(Next next, std::string (*lineOf)(Entry)) {
    Texts lines;
    for (ADObject entry(nullptr); !(entry = next()).isNull();) lines.push_back(lineOf(entry));
    return lines;
}

Texts linesOf(const ADObjectList& found, std::string (*lineOf)(Entry)) {
    Texts lines;
    for (const ADObject& entry : found)
        if (isUsable(entry)) lines.push_back(lineOf(entry));
    std::erase(lines, "");
    return lines;
}

Texts listAutomountMap(const std::string& name) {
    if (!isUsable(findAutomountMap(name))) return {};
    const ExtSchemaPtr schema = nisMapSchema();
    SchemaLdapPagedSearchData entries(
        schema, configuredPageSize(),
        {.filter = schema->getEnumerationFilter(DSObjectType_Automount),
         .objectType = DSObjectType_Automount},
        {.mapName = "cn=" + name});
    return linesUntilEnd([&] { return entries.nextObject(); }, automountLine);
}

}  // namespace

Texts listMap(const std::string& name) {
    if (isAutomountMap(name)) return listAutomountMap(name);
    const Map& map = mapNamed(name);
    SessionData session;
    return linesUntilEnd([&] { return session.nextItem(map.type); }, map.lineOf);
}

Texts lookUpInMap(const std::string& name, const std::string& key) {
    if (isAutomountMap(name)) return linesOf({findAutomountEntry(name, key)}, automountLine);
    const Map& map = mapNamed(name);
    return linesOf(map.find(key), map.lineOf);
}

}  // namespace zorv
