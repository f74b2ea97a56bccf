#include "base/kerberos/infinite_renewal.h"

#include <gtest/gtest.h>

#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/kerberos/slots.h"

namespace zorv {
namespace {

constexpr const char* USERS = "krb5.cache.infinite.renewal.batch.users";
constexpr const char* GROUPS = "krb5.cache.infinite.renewal.batch.groups";

ADObject makeAnn() {
    ADObject ann("CN=Ann Lee,DC=corp,DC=test");
    ann["_UnixName"] = "annl";
    ann["sAMAccountName"] = "Ann.Lee";
    ann["userPrincipalName"] = "lee@corp.test";
    return ann;
}

TEST(InfiniteRenewal, IsForUsersOfTheList) {
    parseNameSlot().fill([](const std::string& name) -> SplitName {
        if (name == "a,DC=") throw BadDataException("no DN");
        if (name == "FAR\\ann") throw DNSUnavailableException("DNS is down");
        if (name.starts_with("CORP\\")) return {name.substr(5), "CORP.TEST"};
        const size_t at = name.find('@');
        return at == name.npos ? SplitName{name, ""}
                               : SplitName{name.substr(0, at), name.substr(at + 1)};
    });
    findUserSlot().fill([](const std::string& name) {
        return std::optional(name == "annl" ? makeAnn() : ADObject(nullptr));
    });
    const struct {
        const char *entry, *user;
        bool isListed;
    } cases[] = {
        {"ANNL", "annl", true},
        {"ann.lee", "annl", true},
        {"ann.lee@CORP.test", "annl", true},
        {"Lee@Corp.Test", "annl", true},
        {"CORP\\ann.lee", "annl", true},
        {"ann.lee@other.test", "annl", false},
        {"lee", "annl", false},
        {"ann", "annl", false},
        {"bob", "bob", false},
    };
    for (const auto& c : cases) {
        Props().setValueList(USERS, {"a,DC=", c.entry});
        EXPECT_EQ(IsInInfiniteRenewalList(c.user), c.isListed) << c.entry;
    }
    Props().setValueList(USERS, {"FAR\\ann"});
    EXPECT_THROW(IsInInfiniteRenewalList("annl"), DNSUnavailableException);
    Props().setValueList(USERS, {"file:/etc/lost.list"});
    EXPECT_THROW(IsInInfiniteRenewalList("annl"), ConfFileException);
    Props().deleteProperty(USERS);
}

TEST(InfiniteRenewal, IsForMembersOfGroups) {
    isUserInGroupSlot().fill([](const std::string& user, const std::string& group) {
        return std::optional(user == "annl" && group == "jobs@corp.test");
    });
    Props().setValueList(GROUPS, {"jobs", "admins@corp.test"});
    EXPECT_FALSE(IsInInfiniteRenewalList("annl"));
    Props().setValueList(GROUPS, {"admins@corp.test", "jobs@corp.test"});
    EXPECT_TRUE(IsInInfiniteRenewalList("annl"));
    EXPECT_FALSE(IsInInfiniteRenewalList("bob"));
    Props().deleteProperty(GROUPS);
}

TEST(InfiniteRenewal, IsUnknownWhenTheDirectoryIsOutOfReach) {
    findUserSlot().fill({});
    isUserInGroupSlot().fill({});
    // Without lists there is nothing to ask.
    EXPECT_FALSE(IsInInfiniteRenewalList("annl"));
    for (const char* list : {USERS, GROUPS}) {
        Props().setValueList(list, {"jobs@corp.test"});
        EXPECT_THROW(IsInInfiniteRenewalList("annl"), BaseException) << list;
        Props().deleteProperty(list);
    }
}

}  // namespace
}  // namespace zorv
