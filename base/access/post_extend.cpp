#include "base/access/post_extend.h"

#include "base/access/overrides.h"
#include "base/access/profile_variables.h"
#include "base/access/user_access.h"
#include "base/directory/thread_work.h"
#include "base/domains/joined_domain.h"
#include "base/foundation/config_keys.h"
#include "base/foundation/dn.h"
#include "base/foundation/exception.h"
#include "base/foundation/logger.h"
#include "base/object/unix_id.h"
#include "base/users/attributes.h"
#include "base/zones/extend.h"
#include "base/zones/hierarchy.h"
#include "base/zones/name_policy.h"

namespace zorv {

namespace {

LogCategory logger("base.zonehier");

// False when the profile is partial.
bool completeProfile(const ADObject& user, CacheOps ops) {
    try {
        expandUserProfile(user, ops);
    } catch (const NotFoundException&) {
        return false;
    }
    if (getUnixId(user, PN::ZORV_GID) == PRIVATE_GROUP_GID &&
        loadedZoneHierarchy()->isHierarchical())
        user[PN::ZORV_GID] = user.getString(PN::ZORV_UID);
    return true;
}

bool isVisible(const ADObject& user, CacheOps ops) {
    // The user is not ready for the cache yet.
    ops = without(ops, CacheOps::store) | CacheOps::read;
    LOG(logger, DEBUG, "postExtendObject: checking isUserVisible(%s), cacheops %x ",
        user.getString(PN::ZORV_UNIXNAME).c_str(), bitsOf(ops));
    if (isUserVisible(user, ops)) return true;
    LOG(logger, DEBUG, "User %s is not visible in this zone", user.dn().c_str());
    return false;
}

// Squashes root, and writes the ids as plain decimal numbers, which all readers take alike. False
// when the object lacks one of them.
bool makeHarmless(const ADObject& object, std::initializer_list<const char*> ids) {
    attributeSanityCheck(object);
    squashRoot(object);
    for (const char* attribute : ids) {
        const std::optional<uint32_t> id = getUnixId(object, attribute);
        if (!id) return false;
        object[attribute] = *id;
    }
    return true;
}

bool admitUser(const ADObject& user, CacheOps ops) {
    if (!user.hasValue(PN::ZORV_UNIXNAME)) return false;
    // The caller has cached the user's zone data, but not the groups that the checks may need.
    if (has(ops, CacheOps::cacheOnly)) ops = defaultOps;
    // The checks may fetch the user's groups, which must not decide the shell ahead of them.
    const ScopedThreadFlag noShell(threadWork().setShellInProgress);
    if (!completeProfile(user, ops) || !makeHarmless(user, {PN::ZORV_UID, PN::ZORV_GID}))
        return false;
    if (user.category() == PN::AD_CATEGORY_PERSON && !NssOverrideUser(user)) return false;
    return !ignoreUnixName(user.getString(PN::ZORV_UNIXNAME), DSObjectType_User) &&
           isVisible(user, ops);
}

bool admitGroup(const ADObject& group) {
    return makeHarmless(group, {PN::ZORV_GID}) && NssOverrideGroup(group) &&
           !ignoreUnixName(group.getString(PN::ZORV_UNIXNAME), DSObjectType_Group);
}

bool admit(const ADObject& object, CacheOps ops) {
    if (isUserObject(object)) return admitUser(object, ops);
    return object.category() != PN::AD_CATEGORY_GROUP || admitGroup(object);
}

// The zone data of an account that has moved to another domain still describes its former place.
void followMove(const ADObject& object) {
    if (object.getBool(PN::ZORV_FOREIGN, false) &&
        DN::domainFromDN(object.dn()) == joinedDomainName()) {
        object.erase(PN::ZORV_FOREIGN);
        object.erase(PN::ZORV_UPN);
        LOG(logger, DEBUG, "Foreign user has been moved to this domain %s", object.dn().c_str());
    }
    const std::string link = object.getString(PN::ZORV_PARENTLINK);
    if (link.empty() || object.sid().empty() || link == object.sid().toMSString()) return;
    LOG(logger, DEBUG, "Warning: User %s zone object is connected to old SID: %s",
        object.dn().c_str(), link.c_str());
    object[PN::ZORV_PARENTLINK] = object.sid().toMSString();
}

}  // namespace

void postExtendObject(ADObject& object, CacheOps ops) {
    if (!admit(object, ops)) stripUnixIdentity(object);
    followMove(object);
}

}  // namespace zorv
