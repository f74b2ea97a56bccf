#include "nss/user_list.h"

#include <gtest/gtest.h>

#include "nss/local_passwd.h"

namespace {

TEST(UserList, ReadsEntries) {
    const struct {
        const char *entry, *name;
        std::optional<uid_t> uid;
        AuditLevel level;
    } cases[] = {
        {"ann", "ann", {}, audit_required},
        {"ann:no_audit", "ann", {}, no_audit},
        {"ann:AUDIT_IF_POSSIBLE:1005:aduser", "ann", 1005, audit_if_possible},
        {"ann::1005", "ann", 1005, audit_required},
        {"ann: : 1005", "ann", 1005, audit_required},
        {"ann:nonsense:nonsense:x:y", "ann", {}, audit_required},
        {"1007:use_sysrights", "", 1007, use_sysrights},
        {"1001:no_audit:", "", 1001, no_audit},
        {"4ever:1", "4ever", {}, no_audit},
        {"ann:2", "ann", {}, audit_required},
        {"", "", {}, audit_required},
    };
    for (const auto& c : cases) {
        Notes notes;
        const UserProperty user = parseUserProperty(c.entry, audit_required, notes);
        EXPECT_EQ(user.name, c.name) << c.entry;
        EXPECT_EQ(user.uid, c.uid) << c.entry;
        EXPECT_EQ(user.auditLevel, c.level) << c.entry;
    }
}

TEST(LocalPasswd, ReadsLines) {
    const struct {
        const char *line, *name;
    } cases[] = {
        {"ann:x:1001:1002:Ann:/home/ann:/bin/sh", "ann"},
        {" \tann:x:1001:1002:Ann:/home/ann:/bin/sh", "ann"},
        {"ann:x:1001:1002:::", "ann"},
        {"#ann:x:1001:1002:Ann:/home/ann:/bin/sh", nullptr},
        {" # ann:x:1001:1002:Ann:/home/ann:/bin/sh", nullptr},
        {"ann:x:1001:1002:Ann:/home/ann", nullptr},
        {"ann:x:1001:1002:Ann:/home/ann:/bin/sh:", nullptr},
        {"ann:x:12a:1002:Ann:/home/ann:/bin/sh", nullptr},
        {"ann:x::1002:Ann:/home/ann:/bin/sh", nullptr},
        {"ann:x:4294967296:1002:Ann:/home/ann:/bin/sh", nullptr},
        {"ann:x:-1:1002:Ann:/home/ann:/bin/sh", nullptr},
        {"+::::::", nullptr},
        {"+ann:x:0:0:::", nullptr},
        {"-ann:x:0:0:::", nullptr},
        {"", nullptr},
    };
    for (const auto& c : cases) {
        const auto user = getnext(c.line);
        ASSERT_EQ(user.has_value(), c.name != nullptr) << c.line;
        if (!user) continue;
        EXPECT_EQ(user->name, c.name) << c.line;
        EXPECT_EQ(user->uid, 1001u) << c.line;
        EXPECT_EQ(user->gid, 1002u) << c.line;
    }
}

}  // namespace
