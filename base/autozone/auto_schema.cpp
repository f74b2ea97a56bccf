/*
 * Admits directory accounts to the zone and puts their Unix identity on the directory object
 * itself, so target and extension are one object. Each check against the allow lists goes through
 * allowLists(), which compares the current lists with the last ones seen and expires earlier
 * decisions when they differ. Admission happens in fetchExtension; loadAttributes derives the
 * identity and does not consult the lists.
 */
#include "base/autozone/auto_schema.h"

#include "base/autozone/domain_prefixes.h"
#include "base/autozone/scope_markers.h"
#include "base/autozone/settings.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/foundation/result_codes.h"
#include "base/zones/schema_registry.h"

namespace zorv {

using namespace autozone;

static LogCategory logger(AUTO_ZONE_LOG);

static bool isAccountCategory(std::string_view category) {
    return category == AD_USER_CATEGORY || category == AD_GROUP_CATEGORY ||
           category == AD_COMPUTER_CATEGORY;
}

AutoSchema::AutoSchema() : ZonelessSchema(AUTO_SCHEMA) { m_zoneMarkers = {AUTO_SCHEMA}; }

AllowLists AutoSchema::allowLists() {
    const AllowLists lists;
    // The first call finds no earlier lists and takes this path too. Expiry comes before the new
    // lists are remembered, so if it throws, the next call tries again.
    if (const auto last = m_lastLists.get(); !last || *last != lists) {
        lists.expireEarlierDecisions();
        m_lastLists.set(lists);
    }
    return lists;
}

void AutoSchema::loadSchemaMappings(const ADBindPtr&) {
    try {
        // Called only to expire outdated decisions. Unreadable lists do not stop the loading here,
        // but fetchExtension still throws for users and groups.
        allowLists();
    } catch (const ConfFileException& error) {
        LOG(logger, WARN, "No account is let in until the allow lists can be read: %s",
            error.what());
    }
}

ADObject AutoSchema::fetchExtension(const ADObject& target, const ADBindPtr&, CacheOps ops) {
    LOG(logger, DEBUG, "fetchExtension - name:%s cacheOps:%x", target.dn().c_str(), bitsOf(ops));
    const std::string category = target.category();
    if (!isAccountCategory(category)) return target;
    // A contact is a person too.
    if (!target.hasValue(PN::AD_SAMACCOUNTNAME) || target.sid().empty()) return nullptr;
    // Computers are tested first, so they pass even while the lists cannot be read.
    return category == AD_COMPUTER_CATEGORY || allowLists().isObjectAllowed(target, ops) ? target
                                                                                         : nullptr;
}

void AutoSchema::loadAttributes(const ADObject&, const ADObject& target) {
    const std::string category = target.category();
    if (!isAccountCategory(category)) {
        LOG(logger, DEBUG,
            "loadAttributes - name:%s category:%s, this object category is not "
            "user/group/computer, nothing to extend.",
            target.dn().c_str(), category.c_str());
        return;
    }
    loadTargetAttributes(target);
    if (!target.hasValue(PN::AD_SAMACCOUNTNAME))
        throw BaseException(target.dn() + " has no samAccountName", result::BAD_DATA);
    // Reached only with an account name present; computers keep their loaded attributes but get no
    // identity.
    if (category != AD_COMPUTER_CATEGORY) m_identities.derive(target);
}

ADObject AutoSchema::makeExtendedObject(const ADObject& target, const ADBindPtr&) {
    loadAttributes(target, target);
    return target;
}

ADObject AutoSchema::updateExtendedObject(const ADObject& target, const ADBindPtr& binding,
                                          Modification) {
    return makeExtendedObject(target, binding);
}

int AutoSchema::getDomainPrefixId(const SID& sid, std::string_view domain) {
    return sid.empty() ? -1 : static_cast<int>(domainPrefix(sid, domain));
}

bool AutoSchema::isInSearchScope(const ADObject& group) {
    // The order matters: members are fetched only for a group that the list names.
    return allowLists().admitsMembersOf(group) && getUsersInGroup(group);
}

bool AutoSchema::allowsAllObjects(const ADObject& object, DSObjectType type) {
    if (type != DSObjectType_Group) return true;
    const AllowLists lists = allowLists();
    // A group passes when nothing is restricted, or when its members are admitted by name.
    return (!lists.restrictsUsers() && !lists.restrictsGroups()) || lists.admitsMembersOf(object);
}

void AutoSchema::flushScopeMarkers() {
    for (const ScopeKind kind : {ScopeKind::users, ScopeKind::groups, ScopeKind::groupsOfUsers})
        flushScopeMarker(kind);
}

}  // namespace zorv
