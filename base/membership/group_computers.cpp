// The computers among a group's members.

#include <map>
#include <set>

#include "base/directory/caches.h"
#include "base/directory/deferred_failure.h"
#include "base/directory/sid_domains.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/membership/batches.h"
#include "base/membership/group_members.h"
#include "base/membership/member_lists.h"
#include "base/users/computers.h"

namespace zorv {

namespace {

LogCategory logger(GROUP_LOG);

using Texts = std::vector<std::string>;

// The SIDs of the accounts in the domains that we may read, by domain.
std::map<std::string, Texts> accountsByDomain(const ADObject& group) {
    std::map<std::string, Texts> accounts;
    // A SID without a domain prefix belongs to no domain that could be asked, so it is dropped
    // here.
    for (const std::string& text : group[PN::ZORV_EXPANDEDADMEMBERS]) {
        const SID sid(text);
        if (sid.hasDomainPrefix() && !isOutBoundTrust(sid, true))
            accounts[domainFromSID(sid)].push_back(text);
    }
    return accounts;
}

// The account name with its domain stands in only when the DNS name is empty or blank. Lower case
// makes two spellings of one host a single entry in the set of names.
std::string hostNameOf(const ADObject& computer, const std::string& domain) {
    const std::string name = trim(computer.getString(PN::AD_DNSHOSTNAME));
    return lower(name.empty() ? getSAMAcctWithDomain(computer, domain) : name);
}

}  // namespace

bool fetchGroupComputers(const ADObject& group, CacheOps ops) {
    if (group.hasValue(PN::ZORV_FAKEOBJECT)) {
        group[PN::ZORV_COMPUTERS] = Texts();
        return true;
    }
    LOG(logger, DEBUG, "Fetching computer members of %s", group.dn().c_str());
    DeferredFailure outage;
    try {
        // The directory side holds the computers of all nested groups.
        fetchGroupUsers(group, ops | CacheOps::unprepared);
    } catch (const ZORVException& e) {
        outage.keepOtherDomains(e);
    }
    // After a failed fetch an older list is good enough to go on with. Without any list, the
    // failure that was kept is thrown, and `throwMembersUnknown` covers the case that none was
    // kept.
    if (!hasMemberList(group, MemberSide::directory)) {
        outage.rethrow();
        throwMembersUnknown(group);
    }

    std::set<std::string> names;
    for (const auto& [domain, sids] : accountsByDomain(group)) {
        // The `try` stands inside the loop, so that a domain that can't be asked costs only its
        // own computers.
        try {
            for (const auto batch : inBatches(sids))
                for (const ADObject& computer : getComputerObjects(
                         *getBinding(domain), Texts(batch.begin(), batch.end()), ops))
                    names.insert(hostNameOf(computer, domain));
        } catch (const ZORVException& e) {
            outage.keepOtherDomains(e);
        }
    }
    names.erase("");

    // The second test is needed because the list itself may have been cut by an earlier fetch,
    // although every search here succeeded.
    const bool isComplete = !outage && !lacksMembers(group, MemberSide::directory);
    LOG(logger, DEBUG, "Found %zu computers in %s%s", names.size(), group.dn().c_str(),
        isComplete ? "" : ", not all");
    if (!isComplete && group.attributeExists(PN::ZORV_COMPUTERS)) return false;
    group[PN::ZORV_COMPUTERS] = Texts(names.begin(), names.end());
    // A partial list stays on this object and never enters the cache, where later readers would
    // take it for the whole.
    if (isComplete && has(ops, CacheOps::store))
        dcCache().storeUpdateAttrs(group, {PN::ZORV_COMPUTERS}, ZorvCache::Indexes::keep);
    return isComplete;
}

}  // namespace zorv
