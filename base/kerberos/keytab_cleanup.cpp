#include "base/kerberos/keytab_cleanup.h"

#include <algorithm>
#include <limits>
#include <map>
#include <set>

#include "base/foundation/logger.h"
#include "base/foundation/text.h"

namespace zorv {

namespace {

LogCategory logger("base.kerberos.keytab");

// Returns the name in lower case and without the realm.
std::string plainName(const std::string& principal) {
    const auto parts = splitEscaped(principal, "@", true);
    return parts.empty() ? "" : lower(parts.front());
}

}  // namespace

std::vector<KerberosKeytabEntry> entriesOfSpns(krb5_context context, const KerberosKeytab& keytab,
                                               const SpnList& spns) {
    std::set<std::string> names;
    for (const std::string& spn : spns) names.insert(plainName(spn));
    auto entries = readKeytab(context, keytab);
    std::erase_if(entries, [&](const KerberosKeytabEntry& entry) {
        const std::string name = plainName(unparsePrincipal(context, entry->principal));
        return !names.contains(name) && !names.contains(substringBefore(name, "/"));
    });
    return entries;
}

void DeleteKeytabEntries(krb5_context context, KerberosKeytab& keytab,
                         const std::vector<KerberosKeytabEntry>& entries) {
    for (const auto& entry : entries) {
        keytab.remove(*entry);
        LOG(logger, DEBUG, "Deleted keytab entry %s %s",
            unparsePrincipal(context, entry->principal).c_str(),
            timeToString(toUnixTime(entry->timestamp)).c_str());
    }
}

void cleanKrb5Keytab(krb5_context context, KerberosKeytab& keytab, const SpnList& spns,
                     unsigned numKeep, std::optional<krb5_kvno> newest) {
    keepLastVersions(context, keytab, entriesOfSpns(context, keytab, spns), numKeep, newest);
}

void keepLastVersions(krb5_context context, KerberosKeytab& keytab,
                      std::vector<KerberosKeytabEntry> entries, unsigned numKeep,
                      std::optional<krb5_kvno> newest) {
    // When each key version was last written. Its entries may differ by a second.
    std::map<krb5_kvno, time_t> written;
    for (const auto& entry : entries) {
        time_t& time = written[entry->vno];
        time = entry->vno == newest ? std::numeric_limits<time_t>::max()
                                    : std::max(time, toUnixTime(entry->timestamp));
    }
    std::vector<std::pair<time_t, krb5_kvno>> versions;
    for (const auto& [kvno, time] : written) versions.emplace_back(time, kvno);
    std::sort(versions.rbegin(), versions.rend());
    // Versions count from one again after a new join, and the keys from before it are worthless.
    // Version 1 itself stays, since tickets that were issued under it are still good.
    for (unsigned i = 0; i + 1 < std::min<size_t>(numKeep, versions.size()); ++i) {
        if (versions[i].second != 1) continue;
        LOG(logger, INFO, "Deleting old keytab entries because key version 1 found");
        numKeep = i + 1;
    }
    if (numKeep >= versions.size()) return;
    LOG(logger, DEBUG, "Deleting %zu kvno(s)", versions.size() - numKeep);
    for (unsigned i = 0; i < numKeep; ++i)
        std::erase_if(entries, [&](const KerberosKeytabEntry& entry) {
            return entry->vno == versions[i].second;
        });
    DeleteKeytabEntries(context, keytab, entries);
}

size_t krb5KeytabRemoveSpns(krb5_context context, const SpnList& spns, const std::string& path) {
    KerberosKeytab keytab(context, path);
    const auto entries = entriesOfSpns(context, keytab, spns);
    DeleteKeytabEntries(context, keytab, entries);
    keytab.commit();
    return entries.size();
}

}  // namespace zorv
