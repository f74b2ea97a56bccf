#include "base/locate/trusts.h"

#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/text.h"
#include "base/locate/kset.h"
#include "base/locate/slots.h"

namespace zorv {

namespace {

LogCategory logger("network.state");

constexpr int FOREST_TRANSITIVE = 0x8;

std::string trustDomainName(const ADObject& trust) {
    return trust.category() == "Domain-DNS" ? DN::domainFromDN(trust.dn())
                                            : upper(trust.getString("cn"));
}

// Logs the trusts of `domain`, and returns the names of the trusted forests among them.
std::vector<std::string> logTrusts(const char* level, const std::string& domain) {
    const auto trusts = domainTrustsSlot()(
        domain, {"objectCategory", "cn", "trustAttributes", "trustDirection", "trustType"});
    std::vector<std::string> forests;
    if (!trusts) return forests;
    for (const ADObject& trust : *trusts) {
        const std::string name = trustDomainName(trust);
        const int attributes = trust.getInt("trustAttributes", 0);
        LOG(logger, DEBUG, "%s -> %s %x %x %x", level, name.c_str(), trust.getInt("trustType", 0),
            attributes, trust.getInt("trustDirection", 0));
        if (attributes & FOREST_TRANSITIVE) forests.push_back(name);
    }
    return forests;
}

}  // namespace

void getDomains() {
    for (const std::string& forest : logTrusts("First level", getKsetDomain()))
        logTrusts("remote", forest);
}

}  // namespace zorv
