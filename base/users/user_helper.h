// The object helper for users: it turns a directory user into a Unix user, and indexes it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/users/unix_object_helper.h"

namespace zorv {

// Returns the setting `nss.shell.nologin`: the shell of a user who may not log in.
std::string noLoginShell();

class UserObjectHelper : public UnixObjectHelper {
public:
    static UserObjectHelper& instance();

    // A user also expires when an access decision that should have been renewed was not.
    bool expired(const ADObject& cached, CacheOps ops) override;

    // Adds the zone data, the Kerberos and NTLM names, the password times and the shell, and copies
    // the attributes that exist only in the cache from `previous`.
    void prepare(ADObject& fresh, const ADObject& previous, CacheOps ops) override;
    // Copies the offline logon data and the list of groups from `previous`. From the copy of a
    // further Unix identity it takes only the password hash and the groups, unless `fresh` has
    // newer ones.
    void preserveLocalAttrs(const ADObject& fresh, const ADObject& previous, CacheOps ops) override;
    // See `censorUser`.
    void censor(const ADObject& user) override;

    bool mergeInheritableAttrs(const ADObject& target, const ADObject& source) override;
    void removeRequiredAttrs(const ADObject& user) override;
    // Returns whether the user has a complete Unix profile. Always true for a computer.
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
