#include "base/users/computers.h"

#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/users/attribute_lists.h"
#include "base/zones/hierarchy.h"

namespace zorv {

namespace {

LogCategory logger("base.objecthelper.computer");

// Empty when the text holds none.
SID sidIn(const std::string& text) {
    const size_t start = text.find("<SID=");
    if (start != text.npos) return SID(text.substr(start, text.find('>', start) + 1 - start));
    return DN::isDN(text) ? SID() : SID(text);
}

}  // namespace

ADObjectList getComputerObjects(VEDezurBinding& binding, const std::vector<std::string>& sids,
                                CacheOps ops) {
    std::vector<std::string> tests;
    for (const std::string& text : sids) {
        if (const SID sid = sidIn(text); !sid.empty())
            tests.push_back("(objectSID=" + sid.toEscapedString() + ")");
        else
            LOG(logger, DEBUG, "Unexpected DN passed to getComputerObjects() : %s", text.c_str());
    }
    if (tests.empty()) return {};
    const std::string anySid = tests.size() == 1 ? tests[0] : "(|" + joinStrings(tests, "") + ")";
    return binding.search({.filter = "(&(objectCategory=Computer)" + anySid + ")",
                           .attributes = *getComputerAttributes()},
                          ops);
}

ADObject packComputerZoneData(const ADObject& computer) {
    return getZoneHierarchy()->getSchema(JOINED_ZONE_LEVEL)->packZORVData4Target(computer);
}

std::string getSAMAcctWithDomain(const ADObject& computer, std::string_view fallbackDomain) {
    const std::string host = substringBefore(trim(computer.getString(PN::AD_SAMACCOUNTNAME)), "$");
    try {
        return host + "." + DN::domainFromDN(computer.dn());
    } catch (const ZORVException& error) {
        const std::string domain(fallbackDomain);
        LOG(logger, DEBUG,
            "Failed to determine domain from DN (error:%s), use domain '%s' instead.", error.what(),
            domain.c_str());
        return host + "." + domain;
    }
}

}  // namespace zorv
