#include "base/nameservice/map_finders.h"

#include <arpa/inet.h>

#include <algorithm>

#include "base/directory/find.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/nameservice/nis_map_helper.h"

namespace zorv {

namespace {

LogCategory hostLogger("base.objecthelper.host");
LogCategory etherLogger("base.objecthelper.ether");
LogCategory serviceLogger("base.objecthelper.service");

const NisMapObjectHelper& mapOf(DSObjectType type) { return NisMapObjectHelper::instance(type); }

ADObject findByValue(DSObjectType type, const char* attribute, const std::string& value,
                     CacheOps ops) {
    return mapOf(type).findNSSObjectByAttrValue({}, attribute, value, ops);
}

// Returns the canonical form of an IPv6 address, or an empty string when `text` is not one.
std::string canonicalIPv6(const std::string& text) {
    in6_addr address;
    char canonical[INET6_ADDRSTRLEN];
    if (inet_pton(AF_INET6, text.c_str(), &address) != 1) return {};
    return inet_ntop(AF_INET6, &address, canonical, sizeof canonical);
}

// Puts a wildcard before each part of the address, since an entry may have zeros there.
std::string withAnyZeros(const std::string& address) {
    return "*" + joinStrings(splitChar(address, ':'), ":*");
}

ADObject findIPv6Host(const std::string& canonical, CacheOps ops) {
    // An entry may leave out another run of zero groups than the canonical form does.
    std::vector<std::string> groups = tokenize(canonical, ":");
    std::erase(groups, "0");
    // A pattern without a colon would also match the IPv4 hosts.
    const std::string pattern =
        withAnyZeros(groups.size() > 1 ? joinStrings(groups, ":") : canonical);
    LOG(hostLogger, DEBUG, "Using key with wildcard (%s) to search for ipv6 hosts entry",
        pattern.c_str());
    const ADObjectList found =
        mapOf(DSObjectType_Host)
            .findNSSObjectsByKeyValue({}, {{PN::ZORV_HOSTIPADDR, pattern}}, ops);
    LOG(hostLogger, DEBUG, "Found %zu hosts entries.", found.size());
    for (const ADObject& entry : found) {
        const std::string written = trim(entry.getString(PN::ZORV_HOSTIPADDR));
        const std::string own = canonicalIPv6(written);
        if (own == canonical) {
            LOG(hostLogger, DEBUG, "Returned matched hosts entry '%s'", written.c_str());
            return entry;
        }
        if (own.empty())
            LOG(hostLogger, DEBUG, "Invalid ipv6 address (%s) got for hosts entry",
                written.c_str());
        else
            LOG(hostLogger, DEBUG, "Ignore unmatched hosts entry '%s'", written.c_str());
    }
    return nullptr;
}

// Returns the address in lower case and without leading zeros, or an empty string when a part is
// not a hexadecimal byte.
std::string canonicalEther(const std::string& address) {
    std::vector<std::string> parts = splitChar(address, ':');
    for (std::string& part : parts) {
        const auto byte = parseNumber<uint8_t>(part, 16);
        if (!byte) return {};
        part = uintToString(*byte, 16);
    }
    return joinStrings(parts, ":");
}

// Returns the next wider id, or an empty string when there is none.
std::string widenExecAttrId(const std::string& id, const std::string& type) {
    static constexpr char ANY_ACTION[] = "*;*;*;*;*";
    if (type == "act") return id == ANY_ACTION ? "" : ANY_ACTION;
    const size_t slash = id.rfind('/');
    if (type != "cmd" || slash == id.npos || slash + 1 == id.size()) return {};
    return id[slash + 1] == '*' ? "*" : id.substr(0, slash + 1) + "*";
}

ADObjectList findExecAttrs(const std::string& name, const std::string& id,
                           const std::string& policy, const std::string& type, CacheOps ops) {
    if (policy.empty()) return {};
    NssAttributes values{{PN::ZORV_EXECATTRPOLICY, policy}, {PN::ZORV_EXECATTRTYPE, type}};
    std::string& sought = values[PN::ZORV_EXECATTRID] = id;
    for (;;) {
        ADObjectList found =
            mapOf(DSObjectType_ExecAttr).findNSSObjectsByKeyValue(name, values, ops);
        if (!found.empty() || id.empty()) return found;
        sought = widenExecAttrId(sought, type);
        if (sought.empty()) return {};
    }
}

}  // namespace

ADObject findProtocolByNumber(int number, CacheOps ops) {
    return findByValue(DSObjectType_Protocol, PN::ZORV_PROTONUMBER, std::to_string(number), ops);
}

ADObject findRpcByNumber(int number, CacheOps ops) {
    return findByValue(DSObjectType_Rpc, PN::ZORV_RPCNUMBER, std::to_string(number), ops);
}

ADObject findProjectById(int id, CacheOps ops) {
    return findByValue(DSObjectType_Project, PN::ZORV_PROJECTPROJID, std::to_string(id), ops);
}

ADObject findNetByAddr(const std::string& network, CacheOps ops) {
    return findByValue(DSObjectType_Net, PN::ZORV_NETNET, network, ops);
}

ADObject findPrinterByAlias(const std::string& alias, CacheOps ops) {
    return findByValue(DSObjectType_Printer, PN::ZORV_PRINTERALIASES, alias, ops);
}

ADObject findHostByName(const std::string& name, CacheOps ops) {
    return mapOf(DSObjectType_Host)
        .findNSSObjectByNameOrAlias(name, PN::ZORV_HOSTNAME, PN::ZORV_HOSTALIASES, ops);
}

ADObject findHostByAddr(const std::string& address, CacheOps ops) {
    if (const std::string canonical = canonicalIPv6(address); !canonical.empty()) {
        if (const ADObject found = findIPv6Host(canonical, ops); !found.isNull()) return found;
    } else if (address.find(':') != address.npos) {
        LOG(hostLogger, DEBUG, "invalid ipv6 address %s,discard wildcard try", address.c_str());
    }
    return mapOf(DSObjectType_Host).findNSSObjectByKey(address, ops);
}

ADObject findEtherByKey(const std::string& hostName, CacheOps ops) {
    return mapOf(DSObjectType_Ether).findNSSObjectByKey(hostName, ops);
}

ADObject findEtherByAddr(const std::string& address, CacheOps ops) {
    constexpr int PARTS = 6;
    if (const int parts = static_cast<int>(std::ranges::count(address, ':')) + 1; parts != PARTS)
        throw BadDataException("Invalid ethers address - " + address, parts);
    const std::string canonical = canonicalEther(address);
    if (canonical.empty()) return nullptr;

    const std::string pattern = withAnyZeros(canonical);
    LOG(etherLogger, DEBUG, "Using key with wildcard (%s) to search for ether entry",
        pattern.c_str());
    const ADObjectList found =
        mapOf(DSObjectType_Ether)
            .findNSSObjectsByKeyValue({}, {{PN::ZORV_ETHERADDR, pattern}}, ops);
    LOG(etherLogger, DEBUG, "Found total of %zu ether entries.", found.size());
    for (const ADObject& entry : found) {
        const std::string written = entry.getString(PN::ZORV_ETHERADDR);
        if (canonicalEther(written) == canonical) {
            LOG(etherLogger, DEBUG, "Returned matched ether entry '%s'", written.c_str());
            return entry;
        }
        LOG(etherLogger, DEBUG, "Ignore unmatched ether entry '%s'", written.c_str());
    }
    return nullptr;
}

ADObject findServiceByName(const std::string& name, const std::string& protocol, CacheOps ops) {
    if (name.empty()) return nullptr;
    const NisMapObjectHelper& services = mapOf(DSObjectType_Service);
    using Protocols = std::vector<std::string>;
    for (const std::string& each :
         protocol.empty() ? Protocols{"tcp", "udp", ""} : Protocols{protocol}) {
        const ADObject found =
            services.findNSSObjectByKeyValue(name, {{PN::ZORV_SERVICEPROTO, each}}, ops);
        if (isUsable(found)) return found;
    }
    LOG(serviceLogger, DEBUG, "name '%s' not found in attr '%s'. Try in attr '%s' ...",
        name.c_str(), PN::ZORV_SERVICENAME, PN::ZORV_SERVICEALIASES);
    return services.findNSSObjectByKeyValue(
        {}, {{PN::ZORV_SERVICEALIASES, name}, {PN::ZORV_SERVICEPROTO, protocol}}, ops);
}

ADObject findServiceByPort(int port, const std::string& protocol, CacheOps ops) {
    return mapOf(DSObjectType_Service)
        .findNSSObjectByKeyValue(
            {}, {{PN::ZORV_SERVICEPORT, std::to_string(port)}, {PN::ZORV_SERVICEPROTO, protocol}},
            ops);
}

ADObjectList findExecAttrByName(const std::string& name, const std::string& policy,
                                const std::string& type, CacheOps ops) {
    return name.empty() ? ADObjectList() : findExecAttrs(name, {}, policy, type, ops);
}

ADObjectList findExecAttrById(const std::string& id, const std::string& policy,
                              const std::string& type, CacheOps ops) {
    return id.empty() ? ADObjectList() : findExecAttrs({}, id, policy, type, ops);
}

ADObjectList findExecAttrByNameAndId(const std::string& name, const std::string& id,
                                     const std::string& policy, const std::string& type,
                                     CacheOps ops) {
    return name.empty() || id.empty() ? ADObjectList() : findExecAttrs(name, id, policy, type, ops);
}

ADObject findAutomountEntry(const std::string& mapName, const std::string& key, CacheOps ops) {
    const ADObjectList found =
        mapOf(DSObjectType_Automount)
            .findNSSObjectsByKeyValue(key, {{PN::ZORV_AUTOMOUNTMAPNAME, mapName}}, ops);
    if (found.empty()) return nullptr;
    // The directory ignores case, and a map may have keys that differ in nothing else.
    const auto exact = std::ranges::find(
        found, key, [](const ADObject& entry) { return entry.getString(PN::ZORV_AUTOMOUNTKEY); });
    return exact == found.end() ? found.front() : *exact;
}

ADObject findAutomountMap(const std::string& mapName, CacheOps ops) {
    const ExtSchemaPtr schema = nisMapSchema();
    if (mapName.empty() || !schema->getExtensionBinding(dcBinding())) return nullptr;
    return find(schema->containerName(AD_AUTO_MAP_CATEGORY, {}, mapName),
                *mapOf(DSObjectType_AutoMap).getAttrs(), ops);
}

}  // namespace zorv
