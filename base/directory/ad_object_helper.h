// The helpers of the two object caches, `dcCache` and `gcCache`.
#pragma once

#include <string_view>

#include "base/cache/cached_object_helper.h"
#include "base/foundation/config_keys.h"

namespace zorv {

// The helper for objects that were read from domain controllers. It forwards most operations to the
// helper of the object's category.
class ADObjectHelper final : public CachedObjectHelper {
public:
    static ADObjectHelper& instance();

    // Applies the expiry rule of the object's category, with two exceptions: no copy expires while
    // its domain's binding is in disconnected mode, and a copy from another controller than the
    // current one has expired. Also calls `completeUser`.
    using ObjectHelper::expired;
    bool expired(const ADObject& cached, CacheOps ops) override;

    // Calls the `prepare` of the object's category. Before that, an object with the same controller
    // and uSNChanged as `previous` takes over the attributes that only `previous` has.
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override;
    void censor(const ADObject& object) override;

    bool mergeInheritableAttrs(const ADObject& target, const ADObject& source) override;
    void removeRequiredAttrs(const ADObject& object) override;
    bool hasRequiredAttrs(const ADObject& object) override;
    std::string missingRequiredAttrs(const ADObject& object) override;

    ADObject addExtendedObject(const ADObject& object, ADBind& binding) override;
    ADObject updateExtendedObject(const ADObject& object, ADBind& binding) override;
    void removeExtendedObject(const ADObject& object, ADBind& binding) override;
    ADObject getZORVData(const ADObject& object, ADBind& binding) override;

    void index(const ADObject& object) override;
    using ObjectHelper::clearIndexes;
    void clearIndexes(const ADObject& object) override;
    void clearAllIndexes() override;
    bool checkIndexed(const ADObject& object) override;
    void printIndexStats() override;

    AttrList getAttributeList(std::string_view category) const override;

private:
    ADObjectHelper();
};

// The helper for objects that were read from global catalogs. They are read with the minimal
// attribute list and have no zone data.
class GCObjectHelper final : public CachedObjectHelper {
public:
    static GCObjectHelper& instance();

    int64_t getExpireAge() const override;
    // No copy expires while the global catalog's binding is in disconnected mode.
    using ObjectHelper::expired;
    bool expired(const ADObject& cached, CacheOps ops) override;

    void index(const ADObject& object) override;
    using ObjectHelper::clearIndexes;
    void clearIndexes(const ADObject& object) override;
    void printIndexStats() override;

    AttrList getAttributeList(std::string_view category) const override;

private:
    GCObjectHelper();
};

// Schedules a flush of the system's name-service caches on the queue "bg-MAIN", five seconds from
// now.
void postReconfigSystemServices();

// Whether an account may log on follows from these, so a controller's answer about them always
// counts.
constexpr std::string_view ACCOUNT_STATE[] = {
    PN::AD_USERACCOUNTCONTROL, PN::AD_MSDS_USER_ACCOUNT_CONTROL_COMPUTED,
    PN::AD_ACCOUNTEXPIRES,     PN::AD_LOCKOUTTIME,
    PN::AD_LOGONHOURS,         PN::AD_USERWORKSTATIONS};

// Stores `object` in place of the cached copy `former` from which it was prepared; null when that
// is unknown. Another thread may have changed the cached copy meanwhile. `object` then takes over
// what is later there: a logon's groups, what logons offline need, and the state of the account.
// Stores nothing when the cached copy is later as a whole, or when `former` was removed.
void storePrepared(ZorvCache& cache, const ADObject& object, const ADObject& former);

// Completes a user that a bulk fill has prepared only in part ("_PartialUserInfo"), or whom the PAM
// lists refused before they were changed: decides the user's visibility and shell, and stores the
// result. Does nothing for other objects. Throws when the decision can't be made.
void completeUser(const ADObject& user, CacheOps ops);

// Only users whom the PAM lists refuse have this attribute. It is the `pamListsDigest` of the lists
// that refused the user.
inline constexpr char REFUSING_LISTS_ATTRIBUTE[] = "_RefusingPamLists";

// Returns a text that changes with `pam.allow.users`, `pam.allow.groups`, `pam.deny.users` and
// `pam.deny.groups`.
std::string pamListsDigest();

// The time from which the decision on a user's shell no longer holds, because a role begins or ends
// then; 0 when there is none.
inline constexpr char SHELL_EXPIRE_TIME_ATTRIBUTE[] = "_ShellExpireTime";

// Decides the shell of a cached user anew if that time has passed, and stores the result. To be
// called for a copy that is served although it may have expired, because the domain can't be asked.
void renewShell(const ADObject& user, CacheOps ops);

}  // namespace zorv
