// The rules for cached users: how a directory user becomes a Unix user, and how it is indexed.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/users/unix_object_helper.h"

namespace zorv {

// The setting `nss.shell.nologin`: the shell of a user who may not log in.
std::string noLoginShell();

class UserObjectHelper : public UnixObjectHelper {
public:
    static UserObjectHelper& instance();

    // Gives the user zone data, Kerberos and NTLM names, password times and a shell, and carries
    // over what only the cached copy knows.
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override;
    // Carries over the offline logon data and the groups.
    void preserveLocalAttrs(const ADObject& fresh, const ADObject& previous, CacheOps ops) override;
    // See `censorUser`.
    void censor(const ADObject& user) override;

    bool mergeInheritableAttrs(const ADObject& target, const ADObject& source) override;
    void removeRequiredAttrs(const ADObject& user) override;
    // A computer needs none.
    bool hasRequiredAttrs(const ADObject& user) override;

    Guid indexOf(std::string_view name) const override;
    Guid indexOf(std::string_view attribute, std::string_view value,
                 std::string_view domain) const override;

protected:
    explicit UserObjectHelper(std::string_view ageSuffix);

private:
    static const Kind& kind();

    std::vector<std::string> directoryKeys(const ADObject& user, bool withUpn) const override;
    std::string aliasOf(const std::string& name) const override;
    std::string aliasOf(uint32_t uid) const override;
    ADObject findByADName(const std::string& name, CacheOps ops) const override;
    Guid indexOfPreferredAccount(std::string_view name) const;
};

}  // namespace zorv
