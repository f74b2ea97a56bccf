/*
 * Keeps two maps, from NetBIOS name to DNS name and back, whose keys and names are in upper case.
 * `addMap` is the one way in, also for configured pairs, and `put` decides by source whether a new
 * pair may replace an old one. The two directions are decided separately, so they need not mirror
 * each other. One mutex guards both maps, and `addMap` changes them under a single lock, so that
 * readers don't see half a pair.
 */
#include "base/domains/ntlm_domain_map.h"

#include <ostream>

#include "base/foundation/config_keys.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/text.h"

namespace zorv {

static LogCategory logger("base.adagent");

// Maps `key` to `target`. Returns false when a more trusted source has mapped it to another name.
bool NtlmDomainMap::put(Names& names, const std::string& key, Target target) {
    // `target` is copied here, not moved, because it is still needed below. A new key holds an
    // equal source and so passes the check.
    Target& present = names.try_emplace(key, target).first->second;
    // A weaker source that repeats the present name succeeds, but the stronger source stays
    // recorded and keeps protecting the entry.
    if (present.source > target.source) return present.name == target.name;
    present = std::move(target);
    return true;
}

void NtlmDomainMap::addMap(std::string_view adName, std::string_view ntlmName,
                           NtlmNameSource source) {
    const std::string ad(adName), ntlm(ntlmName);
    if (ad.empty() || ntlm.empty()) {
        LOG(logger, DEBUG, "addMap: Missing name - skipping: adName=%s ntlmName=%s", ad.c_str(),
            ntlm.c_str());
        return;
    }
    LOG(logger, DEBUG, "addMap: %s <-> %s ", ad.c_str(), ntlm.c_str());
    std::unique_lock hold(m_mutex);
    // A domain that loses the NetBIOS name, or doesn't get it, must not be shown under it either.
    std::erase_if(m_adToNtlm, [&](const auto& pair) {
        return pair.second.source < source && equalNoCase(pair.second.name, ntlm) &&
               !equalNoCase(pair.first, ad);
    });
    if (put(m_ntlmToAd, upper(ntlm), {upper(ad), source})) {
        // The result is ignored on purpose: a domain may keep a NetBIOS name from a stronger
        // source while the new name still leads to it.
        put(m_adToNtlm, upper(ad), {upper(ntlm), source});
        return;
    }
    // `getADDomain` locks the same mutex, which isn't recursive, so the lock must be released
    // before the message is built.
    hold.unlock();
    LOG(logger, WARN, "Ignoring the NTLM name %s of domain %s: it belongs to domain %s",
        ntlm.c_str(), ad.c_str(), getADDomain(ntlm).c_str());
}

void NtlmDomainMap::loadDomainsFile() {
    const ValueListPtr pairs = Props().getValueList(PN::QUORAD_NTLM_DOMAINS);
    if (pairs->empty()) return;
    LOG(logger, DEBUG, "Loading configured NTLM domains mapping");
    for (const std::string& pair : *pairs) {
        const std::vector<std::string> names = tokenize(pair, ":");
        if (names.size() < 2) {
            LOG(logger, WARN, "Bad domain map line: %s", pair.c_str());
            continue;
        }
        const std::string ad = trim(names[0]), ntlm = trim(names[1]);
        LOG(logger, DEBUG, "NtlmDomainMap::loadDomainsFile: ADDomain=%s NtlmDomain=%s", ad.c_str(),
            ntlm.c_str());
        addMap(ad, ntlm, NtlmNameSource::configuration);
    }
}

void NtlmDomainMap::clear() {
    const std::lock_guard hold(m_mutex);
    m_ntlmToAd.clear();
    m_adToNtlm.clear();
}

std::string NtlmDomainMap::lookUp(const Names& names, std::string_view key) const {
    // The keys are in upper case, so this makes the lookup ignore case.
    const std::string name = upper(key);
    const std::lock_guard hold(m_mutex);
    const auto found = names.find(name);
    return found == names.end() ? std::string() : found->second.name;
}

std::string NtlmDomainMap::getNtlmDomain(std::string_view adDomain) const {
    return lookUp(m_adToNtlm, adDomain);
}

std::string NtlmDomainMap::getADDomain(std::string_view ntlmDomain) const {
    return lookUp(m_ntlmToAd, ntlmDomain);
}

void NtlmDomainMap::dump(std::ostream& out) const {
    std::string text = "NTLM Name to AD Domain Map: \n";
    {
        const std::lock_guard hold(m_mutex);
        for (const auto& [ntlm, ad] : m_ntlmToAd)
            text += "    " + ntlm + "(NTLM) -> " + ad.name + "(AD)\n";
        text += "\nAD to NTLM Domain Map:\n";
        for (const auto& [ad, ntlm] : m_adToNtlm)
            text += "    " + ad + "(AD) -> " + ntlm.name + "(NTLM)\n";
    }
    // Written after the lock is released, so that a slow stream doesn't hold up lookups.
    out << text << std::flush;
}

NtlmDomainMap& ntlmDomainMap() {
    // Never destroyed, so it stays usable while the process exits.
    static auto& map = *new NtlmDomainMap;
    return map;
}

}  // namespace zorv
