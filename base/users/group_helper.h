// The object helper for groups: it turns a security group into a Unix group, and indexes it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/users/unix_object_helper.h"

namespace zorv {

class GroupObjectHelper final : public UnixObjectHelper {
public:
    static GroupObjectHelper& instance();

    // Adds the zone data and the NTLM name to a security group, and copies the member lists from
    // `previous`.
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override;
    // Copies the member lists from `previous`.
    void preserveLocalAttrs(const ADObject& fresh, const ADObject& previous, CacheOps ops) override;
    bool expiredMembers(const ADObject& group, CacheOps ops, MemberSide side) override;

    bool mergeInheritableAttrs(const ADObject& target, const ADObject& source) override;
    void removeRequiredAttrs(const ADObject& group) override;
    bool hasRequiredAttrs(const ADObject& group) override;

    // Also returns false for a key with a "/", which is a canonical name.
    bool isUnixName(std::string_view key) const override;

private:
    GroupObjectHelper();

    std::vector<std::string> directoryKeys(const ADObject& group, bool withUpn) const override;
    std::string aliasOf(const std::string& name) const override;
    std::string aliasOf(uint32_t gid) const override;
    ADObject findByADName(const std::string& name, CacheOps ops) const override;
    // Returns the reason why members that were fetched at `acquired` must be fetched again, or null
    // when they are still fresh.
    const char* whyMembersExpired(const ADObject& group, time_t acquired, CacheOps ops) const;
};

}  // namespace zorv
