#include "base/nameservice/find_by_filter.h"

#include <ldap.h>

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/ldap/names.h"
#include "base/nameservice/map_finders.h"
#include "base/nameservice/netgroups.h"
#include "base/nameservice/nis_map_helper.h"
#include "base/users/find.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.ad");

// Calls `find` with the number in `text`. Returns a null object when `text` is not a number.
ADObject byNumber(ADObject (*find)(int, CacheOps), const std::string& text) {
    const auto number = parseNumber<int>(trim(text));
    return number ? find(*number, defaultOps) : nullptr;
}

// One call of `findByFilter`.
struct FilterQuery {
    DSObjectType type;
    std::string base;
    std::string filter;

    // Runs the look-up for `type`. The result may contain null objects and negative entries.
    ADObjectList run() const {
        switch (type) {
            case DSObjectType_Shadow:
                return {findUserByUnixName(value(PN::ZORV_UNIXNAME))};
            case DSObjectType_Netgroup:
                return netgroups();
            case DSObjectType_Protocol:
                return {
                    byNameOrNumber(PN::ZORV_PROTONAME, PN::ZORV_PROTONUMBER, findProtocolByNumber)};
            case DSObjectType_Rpc:
                return {byNameOrNumber(PN::ZORV_RPCNAME, PN::ZORV_RPCNUMBER, findRpcByNumber)};
            case DSObjectType_Project:
                return {
                    byNameOrNumber(PN::ZORV_PROJECTNAME, PN::ZORV_PROJECTPROJID, findProjectById)};
            case DSObjectType_Host:
                return {host()};
            case DSObjectType_Ether:
                return {ether()};
            case DSObjectType_Net:
                return {network()};
            case DSObjectType_Service:
                return {service()};
            case DSObjectType_ExecAttr:
                return execAttrs();
            case DSObjectType_Printer:
                return printers();
            case DSObjectType_Automount:
                return {automountEntry()};
            case DSObjectType_AutoMap:
                return {automountMap()};
            default:
                if (const NisMap* map = findNisMap(getCategoryForType(type)))
                    return {byKey(map->keyAttribute)};
                throw LDAPException(
                    "We don't yet handle " + getObjectTypeName(type) + " search filter: " + filter,
                    LDAP_NOT_SUPPORTED);
        }
    }

    std::string value(std::string_view attribute) const {
        return DN::unescapeLDAPString(getTriplesFilterValue(attribute, filter));
    }

    // Returns true when the filter tests `first`, and false when it tests only `second`. Throws
    // when it tests neither.
    bool hasFirstOf(const char* first, const char* second) const {
        if (containsNoCase(filter, first)) return true;
        if (containsNoCase(filter, second)) return false;
        throw LDAPException(
            VS("Missing %s or %s in search filter: %s", first, second, filter.c_str()),
            LDAP_INVALID_SYNTAX);
    }

    [[noreturn]] void refuse(const std::string& complaint) const {
        throw LDAPException(getObjectTypeName(type) + " search " + complaint + filter,
                            LDAP_INVALID_SYNTAX);
    }

    ADObject byKey(std::string_view attribute) const {
        return NisMapObjectHelper::instance(type).findNSSObjectByKey(value(attribute), defaultOps);
    }

    ADObject byNameOrNumber(const char* name, const char* number,
                            ADObject (*find)(int, CacheOps)) const {
        return hasFirstOf(name, number) ? byKey(name) : byNumber(find, value(number));
    }

    ADObjectList netgroups() const {
        const std::string name = value(PN::ZORV_NGRNAME);
        const std::string triple = getTriplesFilterValue(PN::ZORV_NGRTRIPLES, filter);
        if (triple.empty()) return {findNetgroupByName(name)};
        std::vector<std::string> pieces = splitEscaped(triple, "*", /*keepEmpty=*/true);
        for (std::string& piece : pieces) piece = withoutWildcards(DN::unescapeLDAPString(piece));
        return findNetgroupsByTriple(name, joinStrings(pieces, "*"));
    }

    ADObject host() const {
        if (!hasFirstOf(PN::ZORV_HOSTIPADDR, PN::ZORV_HOSTNAME))
            return findHostByName(value(PN::ZORV_HOSTNAME));
        const ADObject found = byKey(PN::ZORV_HOSTIPADDR);
        return isUsable(found) ? found : findHostByAddr(value(PN::ZORV_HOSTIPADDR));
    }

    ADObject ether() const {
        return hasFirstOf(PN::ZORV_ETHERNAME, PN::ZORV_ETHERADDR)
                   ? byKey(PN::ZORV_ETHERNAME)
                   : findEtherByAddr(value(PN::ZORV_ETHERADDR));
    }

    ADObject firstNetwork() const {
        return hasFirstOf(PN::ZORV_NETNAME, PN::ZORV_NETNET)
                   ? byKey(PN::ZORV_NETNAME)
                   : findNetByAddr(value(PN::ZORV_NETNET));
    }

    // Clients ask for two spellings of a number at once: (|(_netNet=10.1)(_netNet=10.1.0.0)).
    ADObject network() const {
        const ADObject found = firstNetwork();
        const size_t bar = filter.find('|');
        const size_t close = filter.find(')', bar);
        if (isUsable(found) || close == filter.npos) return found;
        const FilterQuery second{type, base, filter.substr(0, bar) + filter.substr(close)};
        LOG(logger, DEBUG, "Trying second filter %s from %s", second.filter.c_str(),
            filter.c_str());
        return second.firstNetwork();
    }

    ADObject service() const {
        const std::string protocol = value(PN::ZORV_SERVICEPROTO);
        if (const std::string name = value(PN::ZORV_SERVICENAME); !name.empty())
            return findServiceByName(name, protocol);
        const std::string port = value(PN::ZORV_SERVICEPORT);
        if (port.empty()) refuse("filter must include either name or port number ");
        const auto number = parseNumber<int>(trim(port));
        return number ? findServiceByPort(*number, protocol) : nullptr;
    }

    ADObjectList execAttrs() const {
        const std::string policy = value(PN::ZORV_EXECATTRPOLICY);
        const std::string kind = value(PN::ZORV_EXECATTRTYPE);
        const std::string name = value(PN::ZORV_EXECATTRNAME);
        const std::string id = value(PN::ZORV_EXECATTRID);
        if (policy.empty() || kind.empty())
            refuse("filter must include a policy name and policy type:" + base + ":");
        if (name.empty() && id.empty())
            refuse("filter must include either exec_attr name or id:" + base + ":");
        if (id.empty()) return findExecAttrByName(name, policy, kind);
        if (name.empty()) return findExecAttrById(id, policy, kind);
        return findExecAttrByNameAndId(name, id, policy, kind);
    }

    ADObjectList printers() const {
        const std::string name = value(PN::ZORV_PRINTERNAME);
        const std::string alias = value(PN::ZORV_PRINTERALIASES);
        const auto unsupported = [&](const char* reason) {
            return LDAPException("search filter " + filter + " unsupported: " + reason,
                                 LDAP_NOT_SUPPORTED);
        };
        if (name.empty() && alias.empty())
            throw unsupported("printer-name and printer-aliases cannot be both empty");
        if (!name.empty() && !alias.empty() && filter.find('|') == filter.npos)
            throw unsupported(
                "printer search filter in OR form must contains printer-name and printer-aliases");
        const ADObject named = byKey(PN::ZORV_PRINTERNAME);
        const ADObject aliased = findPrinterByAlias(alias);
        if (isUsable(named) && isUsable(aliased) && named.guid() == aliased.guid()) return {named};
        return {named, aliased};
    }

    ADObject automountEntry() const {
        const std::string key = value(PN::ZORV_AUTOMOUNTKEY);
        std::string mapName = value(PN::ZORV_AUTOMOUNTMAPNAME);
        if (mapName.empty()) mapName = automountMapOfBase(base);
        if (key.empty() || mapName.empty())
            refuse("filter must include a key and map name:" + base + ":");
        return findAutomountEntry(mapName, key);
    }

    ADObject automountMap() const {
        for (const char* attribute : {PN::AD_CN, PN::AD_OU, PN::ZORV_AUTOMOUNTMAPNAME})
            if (const std::string name = value(attribute); !name.empty())
                return findAutomountMap(name);
        refuse("must include a automountMap CN or OU in: the base or filter:");
    }
};

}  // namespace

ADObjectList findByFilter(DSObjectType type, const std::string& base, const std::string& filter) {
    ADObjectList found = FilterQuery{type, base, filter}.run();
    std::erase_if(found, [](const ADObject& each) { return !isUsable(each); });
    if (found.empty()) LOG(logger, DEBUG, "findByFilter %s returned no objects", filter.c_str());
    return found;
}

std::string getTriplesFilterValue(std::string_view attribute, std::string_view filter) {
    const size_t found = upper(filter).find(upper(attribute) + "=");
    if (found == filter.npos) return {};
    const size_t start = found + attribute.size() + 1;
    size_t end = start;
    while (end < filter.size() && filter[end] != ')') end += filter[end] == '\\' ? 2 : 1;
    if (end >= filter.size() || end == start)
        throw LDAPException("Missing closing ')' in search filter: " + std::string(filter),
                            LDAP_INVALID_SYNTAX);
    return std::string(filter.substr(start, end - start));
}

std::string automountMapOfBase(std::string_view base) {
    const std::string text = trim(base) + ",";
    for (const char* attribute : {PN::AD_OU, PN::AD_CN})
        if (startsWith(text, attribute, Case::ignored)) return extractAttrValue(attribute, text);
    return {};
}

}  // namespace zorv
