// The user that a query is about, reduced to what assignments can name.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/object/object.h"
#include "base/rights/answers.h"

namespace zorv::sam {

struct UserContext {
    // A directory user with its principal key.
    UserContext(const ADObject& user, std::string principalKey);
    explicit UserContext(const LocalUser& user);

    bool isLocal = false;
    // The principal key of a directory user, the name of a local one.
    std::string key;
    // Only local users are assigned roles by uid.
    std::string uid;
    // Name and primary gid as /etc/group would list them.
    std::string unixName;
    std::string gid;
    // The SIDs of the user's groups, valid while the user object is unchanged. Null when the object
    // has none; the cache's table of members tells the groups then.
    const std::vector<std::string>* groupSids = nullptr;
    // What an earlier decision has left in the user object.
    std::optional<uint32_t> knownSysRights;
};

}  // namespace zorv::sam
