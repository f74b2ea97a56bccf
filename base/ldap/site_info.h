// The LDAP ping ([MS-ADTS] 6.3.3). A controller answers with its names, its capabilities, its own
// site and the site of the asking host.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/foundation/guid.h"
#include "base/foundation/sid.h"
#include "safe/deadline.h"

namespace zorv {

struct SiteInfo {
    // The form of the answer: 23, or 19 from old controllers, which name no site.
    unsigned opCode = 0;
    uint32_t flags = 0;
    // The GUID of the domain.
    Guid uuid;
    std::string forest;
    std::string domain;
    std::string hostName;
    std::string nbDomain;
    std::string nbHostName;
    std::string userName;
    // `siteName1` is the controller's site, `siteName2` the site of the asking host.
    std::string siteName1;
    std::string siteName2;
    // The site nearest to the host's own, when the controller knows one.
    std::string nextClosestSite;
    uint32_t version = 0;
    uint32_t lmTokens = 0;

    bool isPDC() const { return flags & 0x1; }
    bool isGC() const { return flags & 0x4; }
    bool isLDAP() const { return flags & 0x8; }
    bool isDSRV() const { return flags & 0x10; }
    bool isKDC() const { return flags & 0x20; }
    bool isTimeServer() const { return flags & 0x40; }
    // Whether the controller is in the host's site, or in the configured preferred site.
    bool isClosestSite() const { return flags & CLOSEST_SITE; }
    bool isWritable() const { return flags & 0x100; }
    bool isGoodNTP() const { return flags & 0x200; }
    bool isGoodNDNC() const { return flags & 0x400; }
    bool isRODC() const { return flags & 0x800; }
    bool isWin2k12() const { return flags & 0x4000; }
    bool isWin2k12r2() const { return flags & 0x8000; }

    static constexpr uint32_t CLOSEST_SITE = 0x80;
};

// Which form of the answer is wanted; NETLOGON_NT_VERSION in [MS-ADTS].
enum NtVersion : uint32_t {
    NT_VERSION_5 = 0x2,
    NT_VERSION_5EX = 0x4,
    NT_VERSION_5EX_WITH_IP = 0x8,
    NT_VERSION_WITH_CLOSEST_SITE = 0x10,
    NT_VERSION_AVOID_NT4EMUL = 0x1000000,
};

// The question of an LDAP ping. Every member but `server` is optional.
struct SiteInfoQuery {
    // The controller's name or address.
    std::string server{};
    // The domain to ask about; empty for the controller's own domain.
    std::string dnsDomain{};
    std::string host{};
    std::string user{};
    // The allowable account control bits: the kinds of account that `user` may be.
    uint32_t aac = 0;
    SID domainSid{};
    Guid domainGuid{};
    // NtVersion bits. With 0, a form is chosen that the controller understands.
    uint32_t ntVer = 0;

    std::string buildFilter(uint32_t ntVersion) const;
    // Sends the ping. Returns nothing when no usable answer came before the deadline.
    std::optional<SiteInfo> loadSiteInfo(Deadline deadline) const;
};

// Pings `server` with the usual question, as `SiteInfoQuery::loadSiteInfo` does.
std::optional<SiteInfo> loadSiteInfoForDC(std::string_view domain, const std::string& server,
                                          Deadline deadline);

// Decodes the answer to a ping that asked for `ntVersion`. Throws BadDataException or
// NetBufException when it is malformed.
SiteInfo decodeNetLogon(std::string_view answer, uint32_t ntVersion);

// The site that the configuration prefers for `forest`; empty when none is configured.
std::string getSiteOverride(std::string_view forest);

}  // namespace zorv
