// The LDAP ping ([MS-ADTS] 6.3.3): a controller tells who it is, what it can do, and in which sites
// it and the asking host are.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/foundation/guid.h"
#include "safe/deadline.h"

namespace zorv {

struct SiteInfo {
    // The form of the answer: 23, or 19 from old controllers, which name no site.
    unsigned opCode = 0;
    uint32_t flags = 0;
    // The domain's.
    Guid uuid;
    std::string forest;
    std::string domain;
    std::string hostName;
    std::string nbDomain;
    std::string nbHostName;
    std::string userName;
    // Of the controller, and of the host that asks.
    std::string siteName1;
    std::string siteName2;
    // The site nearest to the host's own, if the controller knows one.
    std::string nextClosestSite;
    uint32_t version = 0;
    uint32_t lmTokens = 0;

    bool isPDC() const { return flags & 0x1; }
    bool isGC() const { return flags & 0x4; }
    bool isLDAP() const { return flags & 0x8; }
    bool isDSRV() const { return flags & 0x10; }
    bool isKDC() const { return flags & 0x20; }
    bool isTimeServer() const { return flags & 0x40; }
    // In the host's site, or in the one that the configuration prefers for the forest.
    bool isClosestSite() const { return flags & 0x80; }
    bool isWritable() const { return flags & 0x100; }
    bool isGoodNTP() const { return flags & 0x200; }
    bool isGoodNDNC() const { return flags & 0x400; }
    bool isRODC() const { return flags & 0x800; }
    bool isWin2k12() const { return flags & 0x4000; }
    bool isWin2k12r2() const { return flags & 0x8000; }
};

// Asks a controller, by name or address, about a domain; an empty one is the controller's own.
// Nothing when no usable answer came before the deadline; the log says why.
std::optional<SiteInfo> loadSiteInfoForDC(std::string_view domain, const std::string& server,
                                          Deadline deadline);

// The site that the configuration prefers for a forest; empty when it doesn't say.
std::string getSiteOverride(std::string_view forest);

}  // namespace zorv
