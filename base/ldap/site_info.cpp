#include "base/ldap/site_info.h"

#include "base/dns/message.h"
#include "base/foundation/bytes.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/hex.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"
#include "base/ldap/udp_binding.h"
#include "base/system/netbuf.h"

namespace zorv {

static LogCategory logger("dns.siteinfo");

namespace {

enum OpCode : unsigned { SAM_LOGON_RESPONSE = 19, SAM_LOGON_RESPONSE_EX = 23 };

std::string bytesForFilter(std::string_view bytes) { return hexToLdapEscaped(toHex(bytes)); }

std::string numberForFilter(uint32_t number) {
    char bytes[4];
    writeUint32LE(bytes, number);
    return bytesForFilter({bytes, sizeof bytes});
}

// Reads a name. Names of all kinds in the answer are encoded like DNS names.
std::string getRFC1035String(NetBuf& answer) {
    size_t offset = answer.cursor();
    const std::string name = trim(GetDnsName(answer.data(), offset, LabelText::plain));
    answer.setCursor(offset);
    return name;
}

void checkName(const std::string& name, std::string_view forbidden) {
    for (const char c : name)
        if (static_cast<uint8_t>(c) < ' ' || c == '\x7f' || forbidden.find(c) != forbidden.npos)
            throw BadDataException("forbidden character in the name " + printableOrHex(name));
}

// Anybody can forge an answer, and its names end up in settings files, paths and DNs.
void checkNames(const SiteInfo& info) {
    for (const std::string* name :
         {&info.forest, &info.domain, &info.hostName, &info.nbDomain, &info.nbHostName,
          &info.siteName1, &info.siteName2, &info.nextClosestSite})
        checkName(*name, "|/=\"'");
    // An account name may have an apostrophe.
    checkName(info.userName, "|/=\"");
}

void decodeSamResponseEx(SiteInfo& info, NetBuf& answer, uint32_t ntVersion) {
    constexpr size_t FILLER = 2;
    answer.getBytes(FILLER);
    info.flags = answer.getUint32();
    info.uuid = answer.getGUID();
    for (std::string* name : {&info.forest, &info.domain, &info.hostName, &info.nbDomain,
                              &info.nbHostName, &info.userName, &info.siteName1, &info.siteName2})
        *name = getRFC1035String(answer);

    constexpr size_t SOCKET_ADDRESS = 1 + 16;
    if (ntVersion & NT_VERSION_5EX_WITH_IP) answer.getBytes(SOCKET_ADDRESS);

    constexpr size_t TAIL = 8;
    if (ntVersion & NT_VERSION_WITH_CLOSEST_SITE) {
        if (answer.length() - answer.cursor() > TAIL)
            info.nextClosestSite = getRFC1035String(answer);
        else
            LOG(logger, DEBUG, "Requested the next closest site, but not included in response!");
    }
}

void decodeSamResponse(SiteInfo& info, NetBuf& answer) {
    for (std::string* name : {&info.nbHostName, &info.userName, &info.nbDomain})
        *name = answer.getUnicodeString();
    info.uuid = answer.getGUID();
    answer.getGUID();
    for (std::string* name : {&info.forest, &info.domain, &info.hostName})
        *name = getRFC1035String(answer);
    constexpr size_t IP_ADDRESS = 4;
    answer.getBytes(IP_ADDRESS);
    info.flags = answer.getUint32();
}

void log(const SiteInfo& info) {
    if (!logger.isLevelEnabled(Logger::DEBUG)) return;
    LOG(logger, TRACE, "NetLogon OpCode = %u", info.opCode);
    LOG(logger, TRACE, "flags = %u", info.flags);
    LOG(logger, TRACE, "uuid = %s", info.uuid.toString().c_str());
    LOG(logger, DEBUG, "forest = %s", info.forest.c_str());
    LOG(logger, DEBUG, "domain = %s", info.domain.c_str());
    LOG(logger, DEBUG, "hostName = %s", info.hostName.c_str());
    LOG(logger, TRACE, "nbDomain = %s", info.nbDomain.c_str());
    LOG(logger, TRACE, "nbHostName = %s", info.nbHostName.c_str());
    LOG(logger, TRACE, "userName = %s", info.userName.c_str());
    LOG(logger, DEBUG, "siteName1 (DC Site) = %s", info.siteName1.c_str());
    LOG(logger, DEBUG, "siteName2 (Client Site) = %s", info.siteName2.c_str());
    LOG(logger, DEBUG, "nextClosestSite = %s", info.nextClosestSite.c_str());
    LOG(logger, TRACE, "version = %0x", info.version);

    constexpr struct {
        const char* name;
        bool (SiteInfo::*test)() const;
    } ABILITIES[] = {
        {"isGoodNDNC", &SiteInfo::isGoodNDNC},
        {"isGoodNTP", &SiteInfo::isGoodNTP},
        {"isWritable", &SiteInfo::isWritable},
        {"isRODC", &SiteInfo::isRODC},
        {"isClosestSite", &SiteInfo::isClosestSite},
        {"isTimeServer", &SiteInfo::isTimeServer},
        {"isKDC", &SiteInfo::isKDC},
        {"isDSRV", &SiteInfo::isDSRV},
        {"isLDAP", &SiteInfo::isLDAP},
        {"isGC", &SiteInfo::isGC},
        {"isPDC", &SiteInfo::isPDC},
        {"isWin2k12", &SiteInfo::isWin2k12},
        {"isWin2k12r2", &SiteInfo::isWin2k12r2},
    };
    for (const auto& [name, test] : ABILITIES)
        LOG(logger, DEBUG, "%s = %s", name, boolToString((info.*test)()).c_str());
}

}  // namespace

SiteInfo decodeNetLogon(std::string_view bytes, uint32_t ntVersion) {
    if (logger.isLevelEnabled(Logger::TRACE))
        logger.logger().hexData(Logger::TRACE, "LDAP Ping Response", bytes.data(), bytes.size());
    NetBuf answer(bytes);
    SiteInfo info;
    info.opCode = answer.getUint16();
    if (info.opCode == SAM_LOGON_RESPONSE_EX)
        decodeSamResponseEx(info, answer, ntVersion);
    else if (info.opCode == SAM_LOGON_RESPONSE)
        decodeSamResponse(info, answer);
    else
        throw BadDataException(
            VS("Do not know how to parse this opcode %0x structure", info.opCode));
    info.version = answer.getUint32();
    info.lmTokens = answer.getUint32();
    checkNames(info);
    log(info);

    if (const std::string preferred = getSiteOverride(info.forest); !preferred.empty()) {
        info.flags &= ~SiteInfo::CLOSEST_SITE;
        if (preferred == info.siteName1) info.flags |= SiteInfo::CLOSEST_SITE;
    }
    return info;
}

std::string SiteInfoQuery::buildFilter(uint32_t ntVersion) const {
    std::string filter = "(&";
    const auto add = [&filter](const char* name, const std::string& value) {
        filter += "(" + (name + ("=" + value)) + ")";
    };
    if (!dnsDomain.empty()) add("DnsDomain", DN::escapeLDAPString(dnsDomain) + ".");
    if (!host.empty()) add("Host", DN::escapeLDAPString(upper(host)));
    if (!user.empty()) add("User", DN::escapeLDAPString(upper(user)));
    if (aac != 0) add("AAC", numberForFilter(aac));
    if (!domainSid.empty()) add("DomainSid", domainSid.toEscapedString());
    if (!domainGuid.isNull()) add("DomainGuid", bytesForFilter(domainGuid.bytes()));
    add("NtVer", numberForFilter(ntVersion));
    return filter + ")";
}

std::optional<SiteInfo> SiteInfoQuery::loadSiteInfo(Deadline deadline) const {
    constexpr uint32_t USUAL = NT_VERSION_5 | NT_VERSION_5EX | NT_VERSION_WITH_CLOSEST_SITE;
    try {
        UDPBinding controller(lower(server));
        const auto ask = [&](uint32_t version) -> std::optional<SiteInfo> {
            controller.setSearchTimeout(deadline.remaining());
            const ADObjectList answer = controller.search(
                {.filter = buildFilter(version), .attributes = {"netlogon"}, .scope = Scope::base});
            if (answer.empty()) return std::nullopt;
            const std::string& bytes = answer.front()["netlogon"];
            return decodeNetLogon(bytes, version);
        };
        std::optional<SiteInfo> info = ask(ntVer ? ntVer : USUAL);
        if (!info && !ntVer) {
            LOG(logger, DEBUG, "Trying alternate NtVer needed if NT4Emulator registry key is set");
            info = ask(USUAL | NT_VERSION_AVOID_NT4EMUL);
        }
        if (!info)
            LOG(logger, DEBUG, "Failed to retrieve Site Info request from server: %s",
                server.c_str());
        return info;
    } catch (const std::exception&) {
        LOG(logger, DEBUG, "loadSiteInfo got exception");
        return std::nullopt;
    }
}

std::optional<SiteInfo> loadSiteInfoForDC(std::string_view domain, const std::string& server,
                                          Deadline deadline) {
    return SiteInfoQuery{.server = server, .dnsDomain = std::string(domain)}.loadSiteInfo(deadline);
}

std::string getSiteOverride(std::string_view forest) {
    if (forest.empty()) return {};
    const std::string general = Props().getProperty(PN::QUORAD_PREFERRED_SITE);
    const std::string site =
        Props().getProperty(PN::QUORAD_PREFERRED_SITE + ("." + lower(forest)), general);
    if (!site.empty())
        LOG(logger, DEBUG, "Overriding preferred site for forest %s with %s",
            std::string(forest).c_str(), site.c_str());
    return site;
}

}  // namespace zorv
