// The object helpers of the zones' profiles for local users and groups.
#pragma once

#include <ctime>
#include <string>
#include <string_view>
#include <vector>

#include "base/cache/object_helper.h"

namespace zorv {

class LocalAccountObjectHelper final : public ObjectHelper {
public:
    static LocalAccountObjectHelper& forUsers();
    static LocalAccountObjectHelper& forGroups();

    using ObjectHelper::expired;
    bool expired(const ADObject& cached, CacheOps ops) override;

    bool hasZoneProfile() const override { return true; }
    // An empty list of members counts as a value, and so is not filled from a parent zone.
    bool mergeInheritableAttrs(const ADObject& target, const ADObject& source) override;
    // Also removes the GECOS field and the extended attributes.
    void removeRequiredAttrs(const ADObject& object) override;
    bool hasRequiredAttrs(const ADObject& object) override;
    std::string missingRequiredAttrs(const ADObject& object) override;

    // Returns the name-based GUID of a local account, which is the same on every host.
    Guid generateGuid(std::string_view name) const;
    // Sets the GUID, DN, category and server that a profile needs to be stored in the object cache.
    void makeLocalAccountObject(const ADObject& profile) const;

private:
    using Names = std::vector<std::string>;

    // `optional` names the attributes that are inherited but not required.
    LocalAccountObjectHelper(std::string_view category, std::string_view guidNamespace,
                             Names required, Names optional);

    const Guid m_namespace;
    const Names m_required;
    const Names m_optional;
};

// Makes every cached profile that was acquired before `time` count as expired.
void SetAllLocalAcctExpired(time_t time);
// Returns whether the object was acquired before the time given to `SetAllLocalAcctExpired`.
bool isLocalAcctExpired(const ADObject& cached);

}  // namespace zorv
