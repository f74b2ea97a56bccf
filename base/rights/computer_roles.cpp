/*
 * Finds the computer roles that apply to this computer and decides whether an earlier result is
 * still good. A load reads the computer's groups, turns them into a matcher, searches each zone's
 * store for scopes, and adds the names of the matching ones to that zone. It then records the
 * groups in the marker object. A later check compares that marker with the current groups, so both
 * sides must agree on what each marker attribute holds.
 */
#include "base/rights/computer_roles.h"

#include <algorithm>
#include <iterator>
#include <ranges>

#include "base/cache/marker_object_helper.h"
#include "base/directory/caches.h"
#include "base/directory/find.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/logger.h"
#include "base/foundation/properties.h"
#include "base/foundation/result_codes.h"
#include "base/ldap/errors.h"
#include "base/membership/user_groups.h"
#include "base/membership/validate.h"
#include "base/users/attribute_lists.h"
#include "base/users/find.h"

namespace zorv::sam {
namespace {

LogCategory logger("sam.loader");

constexpr char MARKER_KEY[] = "SamLoaderGroupForComputerRoles";
constexpr char ANY_SCOPE[] = "(objectClass=msDS-AzScope)";
// Computer roles name their groups, so a group that is renamed can give the computer another role.
constexpr char GROUP_NAMES_ATTRIBUTE[] = "_computerGroupNames";

using SidSet = std::set<std::string>;

// The values of `quorad.xr.load.computerrole.algorithm`.
enum class Algorithm : unsigned { askEachGroup = 0, compareNames = 1, filterByNames = 2 };

// A configured number above 2 becomes 2: with 7, min(7, 2) selects `filterByNames`. The cast
// therefore never yields a value outside the enum.
Algorithm configuredAlgorithm() {
    constexpr auto standard = static_cast<unsigned>(Algorithm::filterByNames);
    return static_cast<Algorithm>(
        std::min(Props().getUInt(PN::QUORAD_XR_LOAD_COMPUTERROLE_ALGORITHM, standard), standard));
}

// The set sorts the SIDs and drops duplicates. `hasOtherGroups` depends on that order for its set
// difference.
SidSet sidsIn(const ADObject& object, std::string_view attribute) {
    return {object[attribute].begin(), object[attribute].end()};
}

SidSet currentGroupsOf(const ADObject& computer, CacheOps ops) {
    fetchGroups(computer, ops);
    // Unknown groups must not pass for an empty list. The computer would seem to have left all its
    // groups, and a load would drop its roles.
    if (!groupsAreKnown(computer))
        throw BaseException("The groups of " + computer.dn() + " could not be read",
                            result::NETWORK_ERROR);
    return sidsIn(computer, PN::ZORV_GROUPSIDLIST);
}

// Only the group's name is needed, so while the group's own domain can't be asked, the global
// catalog's copy will do.
ADObject findGroup(const SID& sid, CacheOps ops) {
    try {
        return find(sid, *getGroupAttributes(), ops);
    } catch (const ZORVException& e) {
        const BindingPtr catalog = isOtherDomainsFailure(e) ? openCatalog() : nullptr;
        // Rethrows the first error, both for failures that aren't about another domain and when no
        // catalog is available.
        if (!catalog) throw;
        LOG(logger, DEBUG, "Seeking the group %s in the global catalog: %s",
            sid.toMSString().c_str(), e.what());
        const ADObjectList found =
            catalog->search({.filter = "(objectSid=" + sid.toEscapedString() + ")",
                             .attributes = {PN::AD_SAMACCOUNTNAME, PN::AD_OBJECTCATEGORY}},
                            ops | CacheOps::unprepared);
        // A null object means that the catalog was reached but doesn't list the SID. The matcher
        // then leaves that group out.
        return found.empty() ? nullptr : found.front();
    }
}

// Tells which of the groups that computer roles name have the computer as a member.
class GroupMatcher final {
public:
    GroupMatcher(const ADObject& computer, const SidSet& groups, CacheOps ops)
        : m_computer(computer), m_ops(ops) {
        // With `askEachGroup` the map stays empty. `match` then asks about each role's group
        // instead, and `groupNames` returns nothing.
        if (m_algorithm == Algorithm::askEachGroup) return;
        for (const std::string& sid : groups) {
            const ADObject group = findGroup(SID::fromMSString(sid), ops);
            if (isUsable(group))
                m_sidsByName[group.getString(PN::AD_SAMACCOUNTNAME) + "@" +
                             DN::domainFromDN(group.dn())] = sid;
        }
    }

    unsigned algorithm() const { return static_cast<unsigned>(m_algorithm); }

    // The names of the computer's groups; empty when they are not needed.
    ADAttribute::Values groupNames() const {
        // The names come in the order of the map, so the same groups give the same list at each
        // load. `groupsHaveChanged` compares such lists as a whole.
        const auto names = std::views::keys(m_sidsByName);
        return {names.begin(), names.end()};
    }

    std::string buildComputerRoleFilter() const {
        // Without names to filter by, the search returns all scopes, and `match` alone decides
        // which ones apply.
        if (m_algorithm != Algorithm::filterByNames || m_sidsByName.empty()) return ANY_SCOPE;
        std::string clauses;
        for (const auto& [name, sid] : m_sidsByName) {
            // The group is the only entry of the record, or the first one.
            const std::string start = "(msDS-AzApplicationData=group=" + DN::escapeLDAPString(name);
            clauses += start + ")" + start + "|*)";
        }
        return std::string("(&") + ANY_SCOPE + "(|" + clauses + "))";
    }

    // The SID of the group; nothing when the computer is no member.
    std::optional<std::string> match(const std::string& name) const {
        if (m_algorithm == Algorithm::askEachGroup) return ask(name);
        const auto found = m_sidsByName.find(name);
        return found == m_sidsByName.end() ? std::nullopt : std::optional(found->second);
    }

private:
    std::optional<std::string> ask(const std::string& name) const {
        try {
            if (!validateUserGroup(m_computer, {name}, GroupKind::windowsName, m_ops))
                return std::nullopt;
        } catch (const ZORVException& e) {
            // A lost connection must end the load, as it says nothing about membership. Other
            // errors, such as those about a single group, count as no membership, so that one bad
            // role doesn't block the rest.
            if (isConnectionFailure(e) || e.rc() == result::NETWORK_ERROR) throw;
            return std::nullopt;
        }
        const ADObject group = findGroupByADName(name);
        return isUsable(group) ? group.sid().toMSString() : "";
    }

    const Algorithm m_algorithm = configuredAlgorithm();
    const ADObject m_computer;
    const CacheOps m_ops;
    std::map<std::string, std::string, StringCaseLessThan> m_sidsByName;
};

// Empty when the scope is no computer role; nothing when it is malformed.
std::optional<std::string> groupOfScope(const ADObject& scope) {
    try {
        // Only parse errors are caught. The caller needs to tell them from a scope without a
        // group, because they make its result false.
        return readComputerRole(scope.getString(PN::AD_MSDS_AZAPPLICATIONDATA)).group;
    } catch (const BadDataException& e) {
        LOG(logger, WARN, "Unable to load computer role '%s' due to parse error: %s",
            scope.dn().c_str(), e.what());
        return std::nullopt;
    }
}

bool hasChangedInDirectory(const std::string& sid) {
    const ADObject group = find(SID::fromMSString(sid), *getUserAndGroupAttributes(), refreshOps);
    if (!isUsable(group) || !group.getBool(PN::ZORV_OBJREFRESHEDFROMAD, false)) return false;
    LOG(logger, DEBUG, "group %s in cache is newer in AD.", group.dn().c_str());
    return true;
}

// Runs its checks in a fixed order. The forced read in `hasOtherGroups` also refreshes the group
// list on `computer`, which the name comparison below then uses without fetching it again.
bool groupsHaveChanged(const ADObject& computer, const ADObject& marker, CacheOps ops) {
    LOG(logger, DEBUG, "Refreshing group membership from AD for computer %s.",
        computer.dn().c_str());
    if (hasOtherGroups(computer, marker, ops | CacheOps::forced)) return true;
    // All groups are fetched, so that the next load doesn't report another one's change.
    if (std::ranges::count_if(sidsIn(marker, PN::ZORV_GROUPSIDLIST), hasChangedInDirectory) > 0)
        return true;
    const GroupMatcher matcher(computer, sidsIn(computer, PN::ZORV_GROUPSIDLIST), ops);
    // Catches a rename, which leaves the SIDs as they were. The lists also differ after a switch
    // between `askEachGroup` and another algorithm if the computer has named groups, since the
    // former records none.
    if (matcher.groupNames() == marker[GROUP_NAMES_ATTRIBUTE].getValues()) return false;
    LOG(logger, DEBUG, "A group of the computer has another name.");
    return true;
}

}  // namespace

bool hasOtherGroups(const ADObject& computer, const ADObject& marker, CacheOps ops) {
    // This marker attribute holds all groups of the computer at the last load, not just those with
    // a role.
    const SidSet before = sidsIn(marker, PN::ZORV_COMPUTERGROUPSSIDLIST);
    const SidSet current = currentGroupsOf(computer, ops);
    std::vector<std::string> different;
    // Keeps what is in one set but not in both: before {A, B} and now {B, C} gives {A, C}, one
    // group left and one joined. Both inputs must be sorted, which `SidSet` ensures.
    std::ranges::set_symmetric_difference(before, current, std::back_inserter(different));
    if (different.empty()) return false;
    LOG(logger, DEBUG, "Computer has joined or left these groups: %s.",
        joinStrings(different, ",").c_str());
    return true;
}

ADObject cachedMarkerObject() {
    // With `Create::no`, looking for a marker doesn't make one. An empty GUID means there is none,
    // and callers get a null object.
    const Guid guid =
        MarkerObjectHelper::instance().getMarkerGuid(MARKER_KEY, MarkerObjectHelper::Create::no);
    return guid == Guid() ? nullptr : dcCache().fetch(guid);
}

ADObject initMarkerObject() {
    LOG(logger, DEBUG, "New marker object for %s", MARKER_KEY);
    const ADObject marker = dcBinding()->markerObject(Guid(), "SearchMark", MARKER_KEY);
    marker[PN::ZORV_SERVER] = "localhost";
    marker[PN::ZORV_ATTRHASH] = getAttrListId(*getUserAndGroupAttributes());
    return marker;
}

// Reads the computer's groups before it touches any store, so a failure there changes nothing. A
// failure during the searches can leave some zones with added names, but the marker is written
// only after the last zone.
bool loadComputerRolesScope(ZoneStores& stores, const ADObject& marker, const ADObject& computer,
                            const StoreSource& source, CacheOps lookupFlags) {
    const SidSet groups = currentGroupsOf(computer, lookupFlags);
    const GroupMatcher matcher(computer, groups, lookupFlags);
    const std::string filter = matcher.buildComputerRoleFilter();
    LOG(logger, DEBUG, "Search Computer Roles using algorithm %u, with search filter(len=%zu): %s",
        matcher.algorithm(), filter.size(), filter.c_str());

    SidSet roleGroups;
    bool allAreSound = true;
    for (ZoneStore& zone : stores) {
        const auto addIfMember = [&](const ADObject& scope) {
            const auto record = groupOfScope(scope);
            // One malformed record makes the result false for the whole load, but the loop goes on
            // and the sound roles are still added.
            allAreSound &= record.has_value();
            const std::string group = record.value_or("");
            const std::string name = scope.getString(PN::AD_MSDS_AZSCOPENAME);
            // A scope without a group is no computer role, and one without a name can't be
            // recorded. Both are skipped without affecting the result.
            const auto sid = group.empty() || name.empty() ? std::nullopt : matcher.match(group);
            if (!sid) return;
            LOG(logger, DEBUG, "Machine is member of group(%s), adding computer role(%s, dn=%s)",
                group.c_str(), name.c_str(), scope.dn().c_str());
            zone.scopeNames.insert(name);
            // An empty SID is left out of the marker, because `hasChangedInDirectory` would later
            // try to parse it.
            if (!sid->empty()) roleGroups.insert(*sid);
        };
        forEachChild({.filter = filter,
                      .base = zone.store.dn(),
                      .attributes = *getAttributeList(AttrListId::azScope)},
                     source.DecideCacheops(zone, StorePart::computerRoles), addIfMember);
    }
    // These three attributes are what `groupsHaveChanged` reads back: the groups with a role, the
    // names of the computer's groups, and all its SIDs. Change them together with the checks
    // there. Setting them through the const reference changes the caller's marker.
    marker[PN::ZORV_GROUPSIDLIST] = ADAttribute::Values(roleGroups.begin(), roleGroups.end());
    marker[GROUP_NAMES_ATTRIBUTE] = matcher.groupNames();
    marker[PN::ZORV_COMPUTERGROUPSSIDLIST] = ADAttribute::Values(groups.begin(), groups.end());
    return allAreSound;
}

bool computerRolesRequireUpdate(const ADObject& computer, const ADObject& marker,
                                CacheOps lookupFlags) {
    if (marker.isNull()) LOG(logger, DEBUG, "Computer roles search marker object not in cache.");
    // The null test must come first, since `groupsHaveChanged` reads attributes of the marker.
    const bool required = marker.isNull() || groupsHaveChanged(computer, marker, lookupFlags);
    LOG(logger, DEBUG, "Force reload xrsam from AD : %d", required);
    return required;
}

}  // namespace zorv::sam
