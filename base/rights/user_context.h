// The user that a query is about, reduced to the names and ids that assignments can refer to.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/foundation/guid.h"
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
    // Leads to the key that a moved user has in the assignments. Null for a local user and for one
    // of another forest.
    Guid guid;
    // The uid of a local user. Directory users can't be assigned roles by uid.
    std::string uid;
    // The Unix name and the primary gid, by which the user's local groups are found.
    std::string unixName;
    std::string gid;
    // The SIDs of the user's groups. This points into the user object, and is valid until that
    // object changes. When it is null, the groups are taken from the cache's table `member`.
    const std::vector<std::string>* groupSids = nullptr;
    // The "_SysRights" that an earlier decision stored in the user object.
    std::optional<uint32_t> knownSysRights;
};

}  // namespace zorv::sam
