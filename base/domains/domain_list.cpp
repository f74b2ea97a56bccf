/*
 * Builds an immutable list of domains with one index by upper-case name and one by SID, and
 * publishes it as the process-wide current list.
 */
#include "base/domains/domain_list.h"

#include "base/foundation/snapshot.h"
#include "base/foundation/text.h"

namespace zorv {

static Snapshot<DomainList>& current() {
    static auto& list = *new Snapshot<DomainList>(DomainList());
    return list;
}

const SID& placeholderSid() {
    static const SID& sid = *new SID("S-1-5-21-11-11-11");
    return sid;
}

DomainList::DomainList(std::vector<DomainInfo> entries, OutboundTrusts outbound)
    : m_entries(std::move(entries)), m_outbound(outbound) {
    // The indexes hold positions instead of pointers, so they stay right when the list is copied
    // or moved. As emplace keeps an existing key, the first of several entries with the same name
    // or SID is the one found, as with realms sharing the placeholder SID.
    for (size_t position = 0; position < m_entries.size(); ++position) {
        const DomainInfo& entry = m_entries[position];
        m_byName.emplace(upper(entry.name), position);
        if (!entry.sid.empty()) m_bySid.emplace(entry.sid, position);
    }
}

const DomainInfo* DomainList::find(std::string_view name) const {
    const auto found = m_byName.find(upper(name));
    return found == m_byName.end() ? nullptr : &m_entries[found->second];
}

const DomainInfo* DomainList::find(const SID& domainSid) const {
    const auto found = m_bySid.find(domainSid);
    return found == m_bySid.end() ? nullptr : &m_entries[found->second];
}

DomainListPtr getDomainList() { return current().get(); }

void setDomainList(DomainList list) { current().set(std::move(list)); }

}  // namespace zorv
