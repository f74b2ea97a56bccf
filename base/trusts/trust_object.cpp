#include "base/trusts/trust_object.h"

#include <algorithm>

#include "base/domains/joined_domain.h"
#include "base/domains/name_parsing.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"

namespace zorv {

static LogCategory logger("base.adagent.domaininfo");

TrustObject readTrustObject(const ADObject& object) {
    const bool isDomainObject = object.category() == PN::AD_DOMAIN_DNS;
    return {.info = {.dn = object.dn(),
                     .name = isDomainObject ? DN::domainFromDN(object.dn())
                                            : upper(object.getString(PN::AD_CN)),
                     .sid = object.sid(),
                     .trustAttributes = object.getInt(PN::AD_TRUSTATTRIBUTES, 0),
                     .trustDirection = TrustDirection{object.getInt(PN::AD_TRUSTDIRECTION, 0)},
                     .trustType = TrustType{object.getInt(PN::AD_TRUSTTYPE, 0)},
                     .ntlmName =
                         object.getString(PN::AD_NETBIOSNAME, object.getString(PN::AD_FLATNAME)),
                     .forestTrustInfo = object.getString(PN::AD_MSDS_TRUSTFORESTTRUSTINFO)},
            .isDomainObject = isDomainObject,
            .hasTrustAttributes = object.hasValue(PN::AD_TRUSTATTRIBUTES)};
}

TrustObjects readTrustObjects(const ADObjectList& objects) {
    TrustObjects found;
    for (const ADObject& object : objects) {
        try {
            TrustObject next = readTrustObject(object);
            const bool isPartition = next.isDomainObject && next.info.sid.empty();
            if (!isPartition && !next.info.name.empty()) found.push_back(std::move(next));
        } catch (const ZORVException& e) {
            LOG(logger, INFO, "%s trust object may be invalid: %s", object.toString().c_str(),
                e.what());
        }
    }
    return found;
}

std::string holdingDomain(const DomainInfo& entry) {
    try {
        return DN::domainFromDN(entry.dn);
    } catch (const BadDataException&) {
        return {};
    }
}

bool hasDomainObject(const TrustObjects& objects, const std::string& name) {
    return std::ranges::any_of(objects, [&](const TrustObject& object) {
        return object.isDomainObject && object.info.name == name;
    });
}

void dropForgedObjects(TrustObjects& objects, const TrustObjects& ownForest) {
    std::erase_if(objects, [&](const TrustObject& object) {
        if (!hasDomainObject(ownForest, holdingDomain(object.info))) return false;
        LOG(logger, WARN, "Ignoring %s: another forest claims to hold this object of ours",
            object.info.dn.c_str());
        return true;
    });
}

TrustVerdict skipDomainOrTrust(const DomainInfo& trust, const TrustObjects& forest) {
    const char* name = trust.name.c_str();
    if (trust.trustDirection == TrustDirection::disabled) {
        LOG(logger, DEBUG, "Skipping TDO %s: Trust is disabled", name);
        return TrustVerdict::skip;
    }
    if ((trust.trustAttributes & TRUST_WITHIN_FOREST) && hasDomainObject(forest, trust.name)) {
        LOG(logger, DEBUG, "Skipping TDO %s: Within forest bit set and domainDNS exists", name);
        return TrustVerdict::skip;
    }
    const bool isExternal =
        !(trust.trustAttributes & (TRUST_WITHIN_FOREST | TRUST_FOREST_TRANSITIVE));
    if (isExternal && holdingDomain(trust) != joinedDomainName()) {
        LOG(logger, DEBUG, "Skipping External forest trust TDO %s: %s", name,
            trust.sid.toMSString().c_str());
        return TrustVerdict::skip;
    }
    if (trust.trustType != TrustType::uplevel && trust.trustType != TrustType::mit) {
        LOG(logger, DEBUG, "Skipping TDO %s (%s) because of an unsupported trust type: %d", name,
            trust.sid.toMSString().c_str(), static_cast<int>(trust.trustType));
        return TrustVerdict::skip;
    }
    if (inNtlmAuthList(trust.name)) return TrustVerdict::keep;
    const std::optional<bool> known = lookUpDomainInDNS(trust.name);
    if (!known) return TrustVerdict::couldNotAsk;
    return *known ? TrustVerdict::keep : TrustVerdict::skip;
}

}  // namespace zorv
