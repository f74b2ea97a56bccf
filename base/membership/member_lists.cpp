/*
 * Keeps a group's member lists in attributes of its object and judges whether they still hold. A
 * fetch collects accounts, nested groups and their versions in a `MemberLists`, which must be
 * normalized before it is written, because later look-ups use binary search.
 * `updateGroupMembersAttr` then puts the lists on the object, with the time and the domains that
 * did not answer, and updates the cached copy. Later, `subGroupsNeedRefresh` compares the stored
 * versions with the directory, so that an unchanged group needs no new fetch. When a domain fails,
 * `addFromLastLists` fills in what the previous lists knew. The directory side and the Unix side
 * have separate sources, gaps and times.
 */
#include "base/membership/member_lists.h"

#include <cinttypes>
#include <map>

#include "base/directory/ad_object_helper.h"
#include "base/directory/bindings.h"
#include "base/directory/caches.h"
#include "base/directory/forget_domains.h"
#include "base/directory/sid_domains.h"
#include "base/domains/closed_domains.h"
#include "base/domains/domain_queries.h"
#include "base/foundation/config_defaults.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/membership/batches.h"
#include "base/membership/group_type.h"
#include "base/membership/slots.h"
#include "base/users/attributes.h"
#include "safe/clock.h"

namespace zorv {

namespace {

LogCategory logger(GROUP_LOG);

using List = MemberLists::List;

// Ties an attribute to the list that it holds. Reading and writing go through the same tables, so
// the two can't come to differ.
struct StoredList {
    const char* attribute;
    List MemberLists::*list;
};
// `_ExpandedADMembers` has these accounts too.
constexpr char DISTRIBUTION_MEMBERS[] = "_DistributionMembers";
// Each value has these lines: the group's SID, its DN, and then the SIDs of its members and the DNs
// of its nested groups. A member through a distribution group has the mark before its SID.
constexpr char OTHER_DOMAINS_GROUPS[] = "_OtherDomainsGroups";
// The first character is enough to tell a marked line, since a SID starts with "S-" and a DN with
// the name of an attribute.
constexpr char DISTRIBUTION_MARK = '~';
constexpr StoredList DIRECTORY_LISTS[] = {{PN::ZORV_EXPANDEDADMEMBERS, &MemberLists::sids},
                                          {DISTRIBUTION_MEMBERS, &MemberLists::distributionSids},
                                          {PN::ZORV_SUBGROUPS, &MemberLists::subGroups},
                                          {OTHER_DOMAINS_GROUPS, &MemberLists::otherDomainsGroups}};
constexpr StoredList UNIX_LISTS[] = {{PN::ZORV_MEMBERS, &MemberLists::names},
                                     {PN::ZORV_MEMBERSDN, &MemberLists::principalKeys},
                                     {PN::ZORV_MEMBERSOVRD, &MemberLists::overriddenNames}};
// `merge` and `normalize` go through this table. A new list that is missing here would not be
// taken over from nested groups, nor be sorted and freed of duplicates.
constexpr List MemberLists::*ALL_LISTS[] = {&MemberLists::sids,
                                            &MemberLists::distributionSids,
                                            &MemberLists::subGroups,
                                            &MemberLists::otherDomainsGroups,
                                            &MemberLists::names,
                                            &MemberLists::principalKeys,
                                            &MemberLists::overriddenNames,
                                            &MemberLists::sources,
                                            &MemberLists::missingDomains};

void append(List& list, const List& more) { list.insert(list.end(), more.begin(), more.end()); }

// Removes the values of `list` that are also in `others`. Both lists are sorted.
void subtract(List& list, const List& others) {
    if (others.empty()) return;
    std::erase_if(list, [&](const std::string& value) {
        return std::binary_search(others.begin(), others.end(), value);
    });
}

// Each side has its own sources, since the directory side can be fetched without the other.
const char* sourcesAttribute(MemberSide side) {
    return side == MemberSide::directory ? "_GroupUsns" : "_UnixGroupUsns";
}

const char* missingDomainsAttribute(MemberSide side) {
    return side == MemberSide::directory ? "_MissingMemberDomains" : "_UnixMissingMemberDomains";
}

// `writeLists` and `stamp` append the names of the attributes that they wrote to `written`, and
// return it.
List writeLists(const ADObject& group, const MemberLists& lists, std::span<const StoredList> which,
                List written = {}) {
    for (const auto& [attribute, list] : which) {
        // An empty list is written too, so that no values of an earlier fetch survive.
        group[attribute] = lists.*list;
        written.push_back(attribute);
    }
    return written;
}

List stamp(const ADObject& group, MemberSide side, List written = {}) {
    const char* name = side == MemberSide::directory ? PN::ZORV_MEMBERSHIPACQUIRED
                                                     : PN::ZORV_UNIXMEMBERSHIPACQUIRED;
    group[name] = wallSeconds();
    written.push_back(name);
    return written;
}

List writeSide(const ADObject& group, const MemberLists& lists, MemberSide side, List written) {
    const bool isDirectory = side == MemberSide::directory;
    written = writeLists(group, lists,
                         isDirectory ? std::span<const StoredList>(DIRECTORY_LISTS) : UNIX_LISTS,
                         std::move(written));
    // `lists.sids` has only the full members, but the attribute must name all accounts. With the
    // full members A and B and the distribution member C, it gets A, B and C, while
    // "_DistributionMembers" gets C alone. The values are appended, so the attribute has to be
    // sorted again for the binary search in `addFromLastLists`.
    if (isDirectory && !lists.distributionSids.empty()) {
        for (const std::string& sid : lists.distributionSids)
            group[PN::ZORV_EXPANDEDADMEMBERS].addVal(sid);
        sortUniqueValues(group, PN::ZORV_EXPANDEDADMEMBERS);
    }
    // An incomplete list is stored without its sources. `hasSources` is then false, and
    // `subGroupsNeedRefresh` asks for a new fetch instead of finding the known groups unchanged
    // and keeping the gap.
    group[sourcesAttribute(side)] = lists.missingDomains.empty() ? lists.sources : List();
    group[missingDomainsAttribute(side)] = lists.missingDomains;
    written.insert(written.end(), {sourcesAttribute(side), missingDomainsAttribute(side)});
    return stamp(group, side, std::move(written));
}

void store(const ADObject& group, const List& attributes, CacheOps ops) {
    // A nested group is read unprepared for the directory side, and must not enter the cache so.
    if (has(ops, CacheOps::store) && !dcCache().fetch(cacheKey(group)).isNull())
        dcCache().storeUpdateAttrs(group, attributes, ZorvCache::Indexes::keep);
}

struct Source {
    std::string usn;
    std::string dn;
};

// Returns how many of the groups no longer have that DN and uSNChanged.
size_t countChanged(VEDezurBinding& binding, std::span<const Source> sources) {
    // Each source is sought by DN and version together, so a group that was edited, renamed or
    // deleted doesn't match. If 2 of 3 sources are found, 1 has changed. Only the number of
    // results matters, hence the minimal attributes.
    const std::string filter = anyOf(sources, [](const Source& source) {
        return "(&(distinguishedName=" + DN::escapeLDAPString(source.dn) +
               ")(uSNChanged=" + source.usn + "))";
    });
    LOG(logger, TRACE, "subGroupsNeedRefresh filter %s.", filter.c_str());
    const SearchRequest request{.filter = filter, .attributes = *getMinimalAttrs()};
    return sources.size() - binding.search(request, CacheOps::unprepared).size();
}

bool anySourceChanged(const ADObject& group, MemberSide side) {
    std::map<std::string, std::vector<Source>> byDomain;
    for (const std::string& value : group[sourcesAttribute(side)]) {
        // A value looks like "4711:CN=Staff,DC=example,DC=com". It is split at the first colon, so
        // the DN may have colons of its own.
        Source source{substringBefore(value, ":"), value.substr(value.find(':') + 1)};
        byDomain[DN::domainFromDN(source.dn)].push_back(std::move(source));
    }
    for (const auto& [domain, sources] : byDomain) {
        // The groups of a closed domain count as unchanged, because they can't be compared. That a
        // domain was closed or opened since the fetch is noticed earlier, in
        // `subGroupsNeedRefresh`.
        if (isClosedDomain(domain)) {
            LOG(logger, DEBUG, "ignore usnchanged check for subgroup from blocked domain: %s",
                domain.c_str());
            continue;
        }
        for (const auto batch : inBatches(sources)) {
            if (const size_t changed = countChanged(*getBinding(domain), batch)) {
                LOG(logger, DEBUG, "group %s found %zu sub groups changed", group.dn().c_str(),
                    changed);
                return true;
            }
        }
    }
    LOG(logger, DEBUG, "group %s no sub groups change found", group.dn().c_str());
    return false;
}

bool isVisible(const ADObject& member, CacheOps ops) {
    // Only objects of the user category are put to the slot's function. All others count as
    // visible.
    if (member.category() != AD_USER_CATEGORY || isUserVisibleSlot()(member, ops)) return true;
    LOG(logger, DEBUG, "update visible: not visible: user %s sysright %d visible 0x%x",
        member.getString(PN::ZORV_UNIXNAME).c_str(), member.getInt(PN::ZORV_SYSRIGHTS, 0),
        member.getUInt(PN::ZORV_ZONEVISIBLE, 0));
    return false;
}

// Returns the visible members, or nothing when the cache can't tell: a member that is not cached
// may have got a Unix identity, and one whose copy has expired may have another name or none.
std::optional<MemberLists> visibleMembers(const ADObject& group, CacheOps ops) {
    ADObjectHelper& helper = ADObjectHelper::instance();
    MemberLists visible;
    for (const std::string& sid : getValues(group, PN::ZORV_EXPANDEDADMEMBERS)) {
        const ADObject member = dcCache().fetch(helper.indexOfSid(SID(sid)));
        // One doubtful member voids the whole result, since a list without that member would look
        // complete to its readers.
        if (!isUsable(member) || helper.expired(member, defaultOps)) {
            LOG(logger, DEBUG, "update visible: no fresh copy of %s in cache", sid.c_str());
            return std::nullopt;
        }
        if (member.hasValue(PN::ZORV_UNIXNAME) && isVisible(member, ops))
            visible.add(member, MemberSide::unixNames);
    }
    // `add` has collected SIDs as well, but the caller writes only the Unix lists from this
    // result.
    visible.normalize();
    return visible;
}

bool hasOverriddenSubGroup(const ADObject& group) {
    // Only the cache is asked. A nested group that is not in it counts as having no override.
    return std::ranges::any_of(getValues(group, PN::ZORV_SUBGROUPS), [](const std::string& dn) {
        const ADObject nested = dcCache().fetch(ADObjectHelper::instance().indexOf(dn));
        return isUsable(nested) && nested.getBool(PN::ZORV_MEMBERSHIPOVER, false);
    });
}

}  // namespace

MemberLists MemberLists::of(const ADObject& group, MemberSide side) {
    MemberLists lists{.sources = getValues(group, sourcesAttribute(side)),
                      .missingDomains = getValues(group, missingDomainsAttribute(side))};
    for (const auto& [attribute, list] : DIRECTORY_LISTS) lists.*list = getValues(group, attribute);
    // Undoes what `writeSide` did when it added the distribution members to the attribute.
    // Afterwards `sids` has the full members only, as `merge` and `remember` expect.
    subtract(lists.sids, lists.distributionSids);
    if (side == MemberSide::unixNames)
        for (const auto& [attribute, list] : UNIX_LISTS) lists.*list = getValues(group, attribute);
    return lists;
}

void MemberLists::add(const ADObject& member, MemberSide side) {
    // The SID is added before the Unix name is looked at, so that an account without one still
    // counts on the directory side.
    if (const SID sid = member.sid(); !sid.empty()) sids.push_back(sid.toMSString());
    if (side == MemberSide::directory) return;
    const std::string name = member.getString(PN::ZORV_UNIXNAME);
    if (name.empty()) {
        LOG(logger, DEBUG, "No Unix information for %s, not adding to group", member.dn().c_str());
        return;
    }
    LOG(logger, DEBUG, "adding unix member %s", name.c_str());
    // The name and the key are added together, but `normalize` sorts each list by itself. After
    // that, equal positions in the two lists no longer belong to the same member.
    names.push_back(name);
    principalKeys.push_back(getPrincipalKey(member));
    const std::string overridden = member.getString(PN::ZORV_OVERRIDDENNAME);
    if (member.getBool(PN::ZORV_UNIXNAMEOVER, false) && !overridden.empty()) {
        LOG(logger, DEBUG, "user %s is overridden to %s", name.c_str(), overridden.c_str());
        overriddenNames.push_back(overridden);
    }
}

void MemberLists::addSource(const ADObject& group) {
    // The version comes first because `anySourceChanged` splits at the first colon.
    sources.push_back(std::to_string(group.getUsn()) + ":" + group.dn());
}

// Accounts of a nested distribution group become distribution members of this group, and they
// remain so at all higher levels. If the security group S contains the distribution group D with
// the user U, then U goes to the `distributionSids` of S. The missing domains are merged too, so a
// gap in a nested group makes the outer lists incomplete as well.
void MemberLists::merge(const MemberLists& nested, const ADObject& nestedGroup) {
    for (const auto list : ALL_LISTS) {
        const bool isCut = list == &MemberLists::sids && isDistributionGroup(nestedGroup);
        append(isCut ? distributionSids : this->*list, nested.*list);
    }
}

// Saves the nested group's result as one text, from which `addFromLastLists` can restore it. For a
// distribution group the lines are its SID, its DN, the DNs of its nested groups, and "~" before
// each account's SID.
void MemberLists::remember(const MemberLists& nested, const ADObject& nestedGroup) {
    List lines{nestedGroup.sid().toMSString(), nestedGroup.dn()};
    // The group's own DN is left out, since it is the second line already.
    std::ranges::copy_if(nested.subGroups, std::back_inserter(lines),
                         [&](const std::string& dn) { return dn != lines[1]; });
    // Repeats the mark once or not at all, so the accounts of a security group get an empty
    // prefix.
    const std::string mark(isDistributionGroup(nestedGroup) ? 1 : 0, DISTRIBUTION_MARK);
    for (const std::string& sid : nested.sids) lines.push_back(mark + sid);
    for (const std::string& sid : nested.distributionSids) lines.push_back(DISTRIBUTION_MARK + sid);
    otherDomainsGroups.push_back(joinStrings(lines, "\n"));
}

// Serves for a member whose domain can't be asked now. The result is false when the previous lists
// don't tell what the member is, and then nothing has been added.
bool MemberLists::addFromLastLists(const ADObject& group, const SID& member) {
    if (!hasMemberList(group, MemberSide::directory)) return false;
    const std::string sid = member.toMSString();
    // A list that lacks members may have a group among its accounts.
    if (!lacksMembers(group, MemberSide::directory) &&
        std::ranges::binary_search(group[PN::ZORV_EXPANDEDADMEMBERS], sid)) {
        sids.push_back(sid);
        return true;
    }
    if (!group.hasValue(OTHER_DOMAINS_GROUPS)) return false;
    const ADAttribute& groups = group[OTHER_DOMAINS_GROUPS];
    // The line break belongs to the comparison. Without it, a SID that ends in -110 would also
    // match an entry whose SID ends in -1105.
    const auto found = std::ranges::find_if(
        groups, [&](const std::string& each) { return each.starts_with(sid + "\n"); });
    if (found == groups.end()) return false;
    const List lines = tokenize(*found, "\n");
    // No group ever has this version, so the next fetch reads the group anew.
    sources.push_back("0:" + lines[1]);
    // Skips only the group's SID. Its DN is among the lines that are read, so the group itself
    // gets into `subGroups` along with the groups nested in it.
    for (const std::string& line : std::span(lines).subspan(1)) {
        if (line[0] == DISTRIBUTION_MARK)
            distributionSids.push_back(line.substr(1));
        else
            (line.starts_with("S-1-") ? sids : subGroups).push_back(line);
    }
    // The entry is carried over unchanged, so that it is available again if the domain still
    // doesn't answer at the next fetch.
    otherDomainsGroups.push_back(*found);
    return true;
}

void MemberLists::normalize() {
    for (const auto member : ALL_LISTS) {
        List& list = this->*member;
        std::ranges::sort(list);
        list.erase(std::unique(list.begin(), list.end()), list.end());
    }
    // An account that is a member both directly and through a distribution group counts as a full
    // member. With A and B in `sids` and B and C in `distributionSids`, only C stays in the
    // latter. `subtract` searches sorted lists, so this has to follow the loop.
    subtract(distributionSids, sids);
}

bool hasMemberList(const ADObject& group, MemberSide side) {
    // Asks whether the attribute exists and not whether it has values, because a group that was
    // fetched and has no members does have a list.
    return group.attributeExists(side == MemberSide::directory ? PN::ZORV_EXPANDEDADMEMBERS
                                                               : PN::ZORV_MEMBERS);
}

// True means that no other way into the group was found, since `normalize` removes full members
// from this list.
bool isDistributionMember(const ADObject& group, const std::string& sid) {
    return hasValue(group, DISTRIBUTION_MEMBERS, sid);
}

bool hasSources(const ADObject& group, MemberSide side) {
    return group.hasValue(sourcesAttribute(side));
}

bool lacksMembers(const ADObject& group, MemberSide side) {
    return group.hasValue(missingDomainsAttribute(side));
}

void requireAllMembers(const ADObject& group, MemberSide side) {
    if (lacksMembers(group, side))
        throwMembersUnknown(group, group.getString(missingDomainsAttribute(side)));
}

bool mayHoldOurAccounts(const std::string& domain) {
    return isForeignDomain(domain) != Foreign::yes;
}

// Rules an account out only when the domain is certainly foreign and the account certainly is not.
// Any less definite answer of `isForeignDomain` counts as possible, so a gap is rather reported
// than overlooked.
bool mayHoldAccount(const std::string& domain, const ADObject& account) {
    return mayHoldOurAccounts(domain) ||
           isForeignDomain(DN::domainFromDN(account.dn())) != Foreign::no;
}

// Returns a domain that could not be asked about the group's members and may bring `user` into the
// group, or an empty text when there is none.
static std::string domainThatMayAdd(const ADObject& user, const ADObject& group) {
    // Only the gaps of the directory side matter here, and the first domain that fits is enough to
    // leave the membership open.
    for (const std::string& domain :
         getValues(group, missingDomainsAttribute(MemberSide::directory)))
        if (mayHoldAccount(domain, user)) return domain;
    return {};
}

bool mayLackMember(const ADObject& group, const ADObject& user) {
    return !domainThatMayAdd(user, group).empty();
}

void requireMembershipKnown(const ADObject& group, const ADObject& user) {
    if (const std::string domain = domainThatMayAdd(user, group); !domain.empty())
        throwMembersUnknown(group, domain);
}

void throwMembersUnknown(const ADObject& group, const std::string& domain) {
    const std::string where = domain.empty() ? "" : " in the domain " + domain;
    BaseException error("The members of " + group.dn() + where + " cannot be looked up",
                        result::NETWORK_ERROR);
    // The domain is also set apart from the message, so that a caller can tell which one did not
    // answer.
    error.setDomain(domain);
    throw error;
}

bool mayFindMissingMembers(const ADObject& group, MemberSide side) {
    return std::ranges::any_of(getValues(group, missingDomainsAttribute(side)),
                               [](const std::string& domain) {
                                   const BindingPtr binding = findBinding(domain);
                                   // A domain without a binding may be worth a try, as nothing
                                   // shows that it is down. The result is false when each missing
                                   // domain has a binding that is unavailable, and also when no
                                   // domain is missing.
                                   return !binding || binding->isAvailable();
                               });
}

void updateGroupMembersAttr(const ADObject& group, const MemberLists& lists, MemberSide side,
                            CacheOps ops) {
    const bool unixToo = side == MemberSide::unixNames;
    // A Unix fetch that misses a domain must not replace a complete directory side with a shorter
    // one. In that case the directory side keeps its lists, sources and time, and only the Unix
    // side is written.
    const bool keepsDirectorySide = unixToo && !lists.missingDomains.empty() &&
                                    hasMemberList(group, MemberSide::directory) &&
                                    !lacksMembers(group, MemberSide::directory);
    // The group's `member` attribute is not changed here, but it is stored with the lists, so that
    // the cached copy has the values that the object has now.
    List written{PN::AD_MEMBER};
    if (!keepsDirectorySide)
        written = writeSide(group, lists, MemberSide::directory, std::move(written));
    if (unixToo) written = writeSide(group, lists, side, std::move(written));
    store(group, written, ops);
    LOG(logger, DEBUG,
        "updateGroupMembersAttr %s: AD Acquired=%ld UNIX Acquired:%ld  UnixUpdated=%s",
        group.dn().c_str(), group.getUnixTime(PN::ZORV_MEMBERSHIPACQUIRED, 0),
        group.getUnixTime(PN::ZORV_UNIXMEMBERSHIPACQUIRED, 0), unixToo ? "yes" : "no");
}

// Restarts the age of the lists without touching them or their sources. The directory side is
// stamped in either case, because the Unix side is built on the same members.
void markMembersAcquired(const ADObject& group, MemberSide side, CacheOps ops) {
    List written = stamp(group, MemberSide::directory);
    if (side == MemberSide::unixNames) written = stamp(group, side, std::move(written));
    store(group, written, ops);
}

// A user's primary group is recorded on the user, so a change of it leaves the group's uSNChanged
// as it was. The comparison would miss it, and is therefore off while the second setting is on.
bool canCheckForChanges() {
    return Props().getBool(PN::QUORAD_GROUP_MEMBERSHIP_SUBGROUP_USNCHECK, true) &&
           !Props().getBool(PN::QUORAD_GET_PRIMARYGROUP_MEMBERSHIP,
                            defaults::QUORAD_GET_PRIMARYGROUP_MEMBERSHIP);
}

// Every doubt is answered with true, including a failed search. That costs a fetch at worst,
// whereas a wrong false would keep outdated members.
bool subGroupsNeedRefresh(const ADObject& group, MemberSide side) {
    if (!canCheckForChanges()) {
        LOG(logger, DEBUG, "sub group USN check is turned off.");
        return true;
    }
    if (!hasMemberList(group, side) || !hasSources(group, side)) {
        LOG(logger, DEBUG,
            "group %s has not fetched group members or sub groups yet, need refetch.",
            group.dn().c_str());
        return true;
    }
    // No group's version tells of a domain that was closed or opened.
    const char* acquired = side == MemberSide::unixNames ? PN::ZORV_UNIXMEMBERSHIPACQUIRED
                                                         : PN::ZORV_MEMBERSHIPACQUIRED;
    // The times are whole seconds, so equal ones don't tell which came first. With both at 1000
    // the lists count as outdated.
    if (group.getUnixTime(acquired, 0) <= closedDomainsChanged()) return true;
    LOG(logger, DEBUG, "subGroupsNeedRefresh group %s and its %zu sub group(s)", group.dn().c_str(),
        group[PN::ZORV_SUBGROUPS].size());
    try {
        return anySourceChanged(group, side);
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "group %s failed to batch search sub groups: %s, need refetch.",
            group.dn().c_str(), e.what());
        return true;
    }
}

// Derives the Unix lists again from the cached accounts, without a fetch. True means that the Unix
// lists may stand, either rewritten or left alone on purpose. False means that the cache was not
// enough to tell.
bool updateGroupUsersVisibility(const ADObject& group, CacheOps ops) {
    if (!Props().getBool(PN::QUORAD_CACHE_GROUP_MEMBERSHIP_VISIBLE_CHECK, true)) return true;
    // The names that an override gives don't follow from the directory side.
    if (group.getBool(PN::ZORV_MEMBERSHIPOVER, false)) return true;
    // Names that come from a nested group's override can't be derived from the SIDs either.
    if (hasOverriddenSubGroup(group)) return false;
    try {
        const auto visible = visibleMembers(group, ops);
        // Writes no time, so the lists expire as if they had not been touched. They are stored
        // whatever `ops` says, but only if the group is cached.
        if (visible) store(group, writeLists(group, *visible, UNIX_LISTS), CacheOps::store);
        return visible.has_value();
    } catch (const ZORVException& e) {
        LOG(logger, DEBUG, "update visible: keeping the members of %s: %s", group.dn().c_str(),
            e.what());
        return false;
    }
}

}  // namespace zorv
