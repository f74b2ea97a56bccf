// For tests: all users or groups of the running agent, by listing and by single look-ups.
#pragma once

#include <gmock/gmock.h>

#include "base/nameservice/session_data.h"
#include "base/object/unix_id.h"
#include "tests/agent_console/account_entries.h"

namespace zorv {

inline std::string entryOf(const ADObject& account) {
    return isUsable(account) && account.category() == AD_GROUP_CATEGORY ? groupEntry(account)
                                                                        : passwdEntry(account);
}

// The Unix names that a listing gives. Expects that the look-ups by name and id agree with it.
inline std::vector<std::string> checkedListing(DSObjectType type, CacheOps ops = defaultOps) {
    SessionData session;
    session.startLevel(type, 1, ops);
    std::vector<std::string> names;
    for (ADObject item(nullptr); !(item = session.nextItem(type)).isNull();) {
        const std::string name = names.emplace_back(item.getString(PN::ZORV_UNIXNAME));
        const bool isGroup = type == DSObjectType_Group;
        const uint32_t id = getUnixId(item, isGroup ? PN::ZORV_GID : PN::ZORV_UID).value();
        const std::string entry = entryOf(item);
        EXPECT_EQ(entryOf(isGroup ? findGroupByUnixName(name, PrivateGroups::include)
                                  : findUserByUnixName(name)),
                  entry);
        EXPECT_EQ(entryOf(isGroup ? findGroupByGID(id, PrivateGroups::include) : findUserByUID(id)),
                  entry);
    }
    return names;
}

}  // namespace zorv
