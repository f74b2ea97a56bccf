/*
 * Finds the domain that issued a SID and answers questions of trust from it. domainFromSID() tries
 * the cheap sources first: the joined domain, then the domain list, and last a search of the
 * global catalog. The trust, foreign and key functions build on that name, while isForgedSid()
 * compares the SID's domain part with the domain list and so needs no search. An unknown domain is
 * an empty name, which callers must handle apart from a failure, which is thrown.
 */
#include "base/directory/sid_domains.h"

#include <algorithm>

#include "base/directory/bindings.h"
#include "base/domains/domain_list.h"
#include "base/domains/domain_queries.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"

namespace zorv {

namespace {

LogCategory logger("base.adagent.domaininfo");

std::string searchCatalogForDomain(const SID& sid) {
    LOG_DIAG(logger,
             "SID: %s not found in domain info map, searching the GC for sidHistory and foreign "
             "security principals",
             sid.toMSString().c_str());
    const BindingPtr catalog = openCatalog();
    if (!catalog) return {};
    const std::string value = sid.toEscapedString();
    // Foreign security principals are left out because their DN lies in the domain that holds the
    // placeholder, not in the one that issued the SID. A match on sidHistory yields the domain
    // where the migrated account lives now, which can differ from the one in the SID.
    const ADObjectList found = catalog->search(
        {.filter = "(&(!(objectCategory=ForeignSecurityPrincipal))(|(objectSid=" + value +
                   ")(sidHistory=" + value + ")))",
         .attributes = *getMinimalAttrs()});
    return found.empty() ? "" : DN::domainFromDN(found.front().dn());
}

// Whether controllers accept SIDs of other domains from this foreign domain, as they do while
// accounts are being migrated. The trust with a forest holds for all of its domains. Only our own
// forest's word counts: the other one can describe its trusts as it likes.
bool isTrustedWithOtherSids(const std::string& domain, const DomainList& domains) {
    return std::ranges::any_of(domains, [&](const DomainInfo& trust) {
        // Quarantine filters whatever the other flags say. A forest trust is filtered too, unless
        // it is treated as external: TRUST_FOREST_TRANSITIVE alone is filtered, together with
        // TRUST_TREAT_AS_EXTERNAL it is not, and adding TRUST_QUARANTINED filters it again.
        const bool isFiltered =
            (trust.trustAttributes & TRUST_QUARANTINED) ||
            ((trust.trustAttributes & (TRUST_FOREST_TRANSITIVE | TRUST_WITHIN_FOREST)) &&
             !(trust.trustAttributes & TRUST_TREAT_AS_EXTERNAL));
        if (!trust.foreign || isFiltered || !DN::isDN(trust.dn)) return false;
        // The DN of the trust shows which domain holds its description. An entry held by a foreign
        // or unlisted domain is ignored.
        const DomainInfo* holder = domains.find(DN::domainFromDN(trust.dn));
        // The dot keeps the suffix on a label boundary: a trust with PART.TEST covers EU.PART.TEST
        // but not XPART.TEST.
        return holder && !holder->foreign &&
               (equalNoCase(domain, trust.name) ||
                lower(domain).ends_with("." + lower(trust.name)));
    });
}

}  // namespace

std::string domainFromSID(const SID& sid) {
    const JoinedDomainPtr joined = requireJoinedDomain();
    if (sid.isWellKnown()) return joined->domain;
    const SID domainSid = sid.domainSID();
    if (domainSid.empty()) {
        LOG_DIAG(logger, "SID: %s is not a valid sid", sid.toMSString().c_str());
        return {};
    }
    // Needs no domain list, so the most common SIDs are answered before it is fetched.
    if (domainSid == joined->domainSid) return joined->domain;
    const DomainListPtr domains = getDomainList();
    if (const DomainInfo* known = domains->find(domainSid)) return known->name;
    return searchCatalogForDomain(sid);
}

bool isOutBoundTrust(const SID& sid, bool otherwise) {
    const std::string domain = domainFromSID(sid);
    if (!domain.empty()) return isOutBoundTrust(std::string_view(domain), otherwise);
    LOG(logger, DEBUG, "Unmapped SID %s", sid.toMSString().c_str());
    return otherwise;
}

bool isOutBoundTrust(const ADObject& user, bool otherwise) {
    if (user.getBool(PN::ZORV_FAKEOBJECT, false)) {
        // The placeholder of a SID has a DN in the joined domain.
        if (const SID sid = user.sid(); !sid.empty()) return isOutBoundTrust(sid, otherwise);
        return isOutBoundTrust(std::string_view(DN::domainFromDN(user.dn())), otherwise);
    }
    if (!user.getBool(PN::ZORV_FOREIGN, false)) return false;
    // For a foreign zone user the link holds a SID as text, and that SID decides, not the user's
    // DN.
    const SID linked(user.getString(PN::ZORV_PARENTLINK));
    if (!linked.empty()) return isOutBoundTrust(linked, otherwise);
    LOG(logger, DEBUG, "user %s is foreign with no parentLink", user.dn().c_str());
    return false;
}

bool isForgedSid(const SID& sid, const std::string& domain) {
    if (sid.empty() || !isOutsideOurForest(domain)) return false;
    const SID owner = sid.domainSID();
    const JoinedDomainPtr joined = joinedDomain();
    const DomainListPtr domains = getDomainList();
    const DomainInfo* entry = domains->find(owner);
    // The joined domain is compared on its own, so its SIDs are recognized even when the list has
    // no entry for them. A SID of an unknown domain is not ours and therefore not reported as
    // forged.
    const bool isOurs = (joined && owner == joined->domainSid) || (entry && !entry->foreign);
    return isOurs && !isTrustedWithOtherSids(domain, *domains);
}

bool isForeignSid(const SID& sid) { return isForeignDomain(domainFromSID(sid)) != Foreign::no; }

std::string getPrincipalKey(const ADObject& object) {
    const JoinedDomainPtr joined = joinedDomain();
    const SID sid = object.sid();
    if (!joined || sid.empty()) return lower(object.dn());
    // A real object of the joined domain needs no search, also before the domain's SID is known.
    const bool isOurs = !object.attributeExists(PN::ZORV_FAKEOBJECT) &&
                        object.category() != PN::AD_FOREIGN_SECURITY_PRINCIPAL &&
                        DN::domainFromDN(object.dn()) == joined->domain;
    // The order matters: isForeignSid() may search the catalog, so it runs only for objects not
    // already known to be ours. A foreign S-1-5-21-1-2-3-1104 becomes "cn=s-1-5-21-1-2-3-1104",
    // while a placeholder for a SID of our own forest keeps its DN.
    return lower(!isOurs && isForeignSid(sid) ? "cn=" + sid.toMSString() : object.dn());
}

}  // namespace zorv
