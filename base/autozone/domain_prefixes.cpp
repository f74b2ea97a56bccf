/*
 * Maps domains to the prefixes in the upper bits of Unix ids, and converts between RIDs and ids. A
 * table of prefix owners is built from the joined domain, the domain list and the configured
 * prefixes, and is rebuilt when one of these sources changes. Both directions consult it through
 * getDomainSid: genRidID to refuse an id whose prefix belongs to another domain, unixIdToSid to
 * find the domain of an id.
 */
#include "base/autozone/domain_prefixes.h"

#include <map>

#include "base/autozone/settings.h"
#include "base/directory/bindings.h"
#include "base/domains/domain_list.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/snapshot.h"

namespace zorv::autozone {

namespace {

LogCategory logger(AUTO_ZONE_LOG);

// Marks a domain without a configured prefix, so this value itself cannot be configured.
constexpr uint32_t NO_PREFIX = UINT32_MAX;
// The bits of a configured prefix that an id has room for.
constexpr uint32_t USED_PREFIX_BITS = UINT32_MAX >> RID_BITS;

uint32_t configuredPrefix(std::string_view domain) {
    return unsignedSetting(std::string(PN::AUTO_SCHEMA_DOMAIN_PREFIX) + "." + lower(domain),
                           NO_PREFIX);
}

// All that decides which domain has which prefix.
struct Sources {
    DomainListPtr domains;
    SID joinedSid;
    PropertyMap configured;

    friend bool operator==(const Sources&, const Sources&) = default;
};

struct PrefixTable {
    Sources sources;
    std::map<uint32_t, DomainInfo> owners{};

    void claim(const DomainInfo& domain) {
        // Ownership is decided on the ten bits that survive the shift into an id. A configured
        // prefix of 1025 gives the same ids as 1, so both claim entry 1.
        const uint32_t prefix = domainPrefix(domain.sid, domain.name) & USED_PREFIX_BITS;
        // emplace keeps an existing entry, so the first claimant stays the owner. Equal SIDs mean
        // that the entry is new or that the domain was listed twice, which is no conflict.
        const DomainInfo& owner = owners.emplace(prefix, domain).first->second;
        if (owner.sid == domain.sid) return;
        LOG(logger, ERROR,
            "Domain: %s (%s) conflicts with Domain: %s (%s) Use the %s property in "
            "/etc/velmorix/velmorix.conf to avoid this problem",
            owner.name.c_str(), owner.sid.toMSString().c_str(), domain.name.c_str(),
            domain.sid.toMSString().c_str(), PN::AUTO_SCHEMA_DOMAIN_PREFIX);
    }
};

PrefixTable makeTable(const Sources& sources, const std::string& joinedName) {
    std::vector<DomainInfo> domains{{.name = joinedName, .sid = sources.joinedSid}};
    domains.insert(domains.end(), sources.domains->begin(), sources.domains->end());
    std::erase_if(domains, [](const DomainInfo& domain) {
        return domain.sid.empty() || domain.sid == placeholderSid();
    });
    // Claims are made in list order, so configured domains move to the front. The partition is
    // stable, which keeps the joined domain ahead of the other unconfigured ones.
    std::ranges::stable_partition(domains, [](const DomainInfo& domain) {
        return configuredPrefix(domain.name) != NO_PREFIX;
    });
    PrefixTable table{sources};
    for (const DomainInfo& domain : domains) table.claim(domain);
    return table;
}

// The table is kept while its sources stay the same, so that each conflict is logged once.
std::shared_ptr<const PrefixTable> prefixTable(const JoinedDomain& joined) {
    // Never destroyed, so it stays usable while the process exits.
    static auto& last = *new Snapshot<PrefixTable>;
    const Sources sources{getDomainList(), joined.domainSid,
                          Props().getMap(PN::AUTO_SCHEMA_DOMAIN_PREFIX)};
    if (const auto table = last.get(); !table || table->sources != sources)
        last.set(makeTable(sources, joined.domain));
    // Read again, because `table` above is null or outdated after a rebuild.
    return last.get();
}

}  // namespace

uint32_t domainPrefix(const SID& sid, std::string_view domain) {
    const uint32_t configured = configuredPrefix(domain);
    // For example, a subauthority of 1000 gives 1000 & 511 = 488, the same prefix as a
    // subauthority of 488. Configured values are not masked here.
    return configured != NO_PREFIX ? configured : sid.subAuthority(2) & DOMAIN_PREFIX_MASK;
}

SID getDomainSid(uint32_t prefix) {
    LOG(logger, DEBUG, "getDomainSid for %u", prefix);
    if (const JoinedDomainPtr joined = joinedDomain()) {
        const auto table = prefixTable(*joined);
        // With an empty domain list the table holds at most the joined domain.
        const bool isProvisional = table->sources.domains->empty();
        if (isProvisional) {
            if (!dcBinding()->isAvailable())
                throw TryAgainException("Domain trust map empty and domain disconnected");
            LOG(logger, DEBUG, "Domain info map not ready.  Adding DC to temporary map");
        }
        if (const auto owner = table->owners.find(prefix & USED_PREFIX_BITS);
            owner != table->owners.end()) {
            LOG(logger, DEBUG, "Found matching domain %s (%s)", owner->second.name.c_str(),
                owner->second.sid.toMSString().c_str());
            return owner->second.sid;
        }
        // The owner may be a domain that is not listed yet, so a miss is reported as temporary,
        // not as an unowned prefix.
        if (isProvisional) throw TryAgainException("Domain trust map empty.");
    }
    LOG(logger, DEBUG, "No domain mapping for %u", prefix);
    return {};
}

std::optional<uint32_t> genRidID(const ADObject& account, uint32_t rid) {
    const SID sid = account.sid();
    const uint32_t prefix = domainPrefix(sid, DN::domainFromDN(account.dn()));
    // A larger RID would spill into the prefix: RID 4194304 under prefix 4 would yield the id of
    // RID 0 under prefix 5.
    if (rid > RID_MASK) {
        LOG(logger, WARN,
            "User %s (%s) cannot be uniquely mapped. Autoschema can only support %u unique users "
            "in a domain",
            account.dn().c_str(), sid.toMSString().c_str(), RID_MASK);
        return std::nullopt;
    }
    // A prefix without an owner is accepted; only a different owner blocks the id.
    if (const SID owner = getDomainSid(prefix); !owner.empty() && owner != sid.domainSID()) {
        LOG(logger, WARN, "%s gets no Unix identity: the prefix %u of its domain belongs to %s",
            account.dn().c_str(), prefix, owner.toMSString().c_str());
        return std::nullopt;
    }
    // Prefix 5 and RID 1105 give 20971520 + 1105 = 20972625, which unixIdToSid splits back into 5
    // and 1105.
    return prefix << RID_BITS | rid;
}

SID unixIdToSid(uint32_t id) {
    SID sid = getDomainSid(id >> RID_BITS);
    if (!sid.empty()) sid.setRid(id & RID_MASK);
    return sid;
}

}  // namespace zorv::autozone
