// The rules for cached groups: how a security group becomes a Unix group, and how it is indexed.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/users/unix_object_helper.h"

namespace zorv {

class GroupObjectHelper final : public UnixObjectHelper {
public:
    static GroupObjectHelper& instance();

    // Gives a security group zone data and its NTLM name, and carries over the cached members.
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override;
    // Carries over the cached members.
    void preserveLocalAttrs(const ADObject& fresh, const ADObject& previous, CacheOps ops) override;
    bool expiredMembers(const ADObject& group, CacheOps ops, MemberSide side) override;

    bool mergeInheritableAttrs(const ADObject& target, const ADObject& source) override;
    void removeRequiredAttrs(const ADObject& group) override;
    bool hasRequiredAttrs(const ADObject& group) override;

    // A key with a "/" is a canonical name.
    bool isUnixName(std::string_view key) const override;

private:
    GroupObjectHelper();

    std::vector<std::string> directoryKeys(const ADObject& group, bool withUpn) const override;
    std::string aliasOf(const std::string& name) const override;
    std::string aliasOf(uint32_t gid) const override;
    ADObject findByADName(const std::string& name, CacheOps ops) const override;
    // Why the members that were fetched at `acquired` must be fetched again; null when they
    // needn't.
    const char* whyMembersExpired(const ADObject& group, time_t acquired, CacheOps ops) const;
};

}  // namespace zorv
