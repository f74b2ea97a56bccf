#include "base/kerberos/user_names.h"

#include <gmock/gmock.h>

#include "base/foundation/exception.h"
#include "base/foundation/properties.h"
#include "base/kerberos/salt.h"
#include "base/kerberos/slots.h"

namespace zorv {
namespace {

ADObject makeUser(const std::string& upn) {
    ADObject user("CN=Ann Lee,OU=People,DC=corp,DC=test");
    user["objectCategory"] = "CN=Person,CN=Schema,CN=Configuration,DC=corp,DC=test";
    user["sAMAccountName"] = "Ann";
    if (!upn.empty()) user["userPrincipalName"] = upn;
    return user;
}

class UserNames : public testing::Test {
protected:
    ~UserNames() override {
        findUserSlot().fill({});
        domainLevelIsW2KSlot().fill({});
    }
};

TEST_F(UserNames, EscapeWhatSeparatesComponents) {
    EXPECT_EQ(escapePrincipalComponent(R"(a@b/c\d)"), R"(a\@b\/c\\d)");
    EXPECT_EQ(escapePrincipalComponent("ann.lee"), "ann.lee");
}

TEST_F(UserNames, HaveARealm) {
    Props().loadText("kset.domain: corp.test\n");
    EXPECT_EQ(getPrincipalRealm("ann@other.test", "third.test"), "other.test");
    EXPECT_EQ(getPrincipalRealm("ann", "third.test"), "third.test");
    EXPECT_EQ(getPrincipalRealm("ann"), "CORP.TEST");
}

TEST_F(UserNames, BecomePrincipals) {
    const struct {
        const char *upn, *identity, *principal, *configured;
    } cases[] = {
        {"ann.lee@corp.test", "", "Ann@CORP.TEST", "sam"},
        {"ann.lee@corp.test", "", "ann.lee@CORP.TEST", "upn"},
        {"a/lee@corp.test", "", R"(a\/lee@CORP.TEST)", "UPN"},
        // Only controllers of the directory know this suffix.
        {"ann.lee@mail.example", "", "Ann@CORP.TEST", "upn"},
        {"", "", "Ann@CORP.TEST", "upn"},
        {"ann.lee@corp.test", "Kerberos:ann@mit.test", "ann@mit.test", "sam"},
        {"ann.lee@corp.test", "kerberos:", "Ann@CORP.TEST", "sam"},
        {"ann.lee@corp.test", "X509:<I>kerberos:ann@mit.test", "Ann@CORP.TEST", "sam"},
    };
    for (const auto& c : cases) {
        Props().setProperty("quorad.krb5.principal", c.configured);
        ADObject user = makeUser(c.upn);
        if (*c.identity) user["altSecurityIdentities"] = c.identity;
        EXPECT_EQ(getKerberosName("", user), c.principal) << c.upn << " " << c.identity;
        EXPECT_EQ(user.getString("_KerberosName"), c.principal);
        EXPECT_EQ(getWinKerberosName(user), "Ann@CORP.TEST");
    }
}

TEST_F(UserNames, AreLookedUp) {
    const auto codeFor = [](const std::string& name) {
        ADObject user(nullptr);
        try {
            getKerberosName(name, user);
            return user.isNull() ? -1 : 0;
        } catch (const BaseException& e) {
            return e.rc();
        }
    };
    EXPECT_EQ(codeFor(""), 1008);
    EXPECT_EQ(codeFor("ann"), 1019) << "nobody could be asked";
    findUserSlot().fill([](const std::string& name) {
        return name == "ann" ? makeUser("ann@corp.test") : ADObject(nullptr);
    });
    EXPECT_EQ(codeFor("ann"), 0);
    EXPECT_EQ(codeFor("bob"), 1008);
    EXPECT_EQ(calculateSaltForPrincipal("ann"), "CORP.TESTann");
    EXPECT_THROW(calculateSaltForPrincipal("bob"), BaseException);
}

TEST_F(UserNames, GiveTheSaltOfKeys) {
    ADObject host("CN=WS01,CN=Computers,DC=corp,DC=test");
    host["objectCategory"] = "CN=Computer,CN=Schema,CN=Configuration,DC=corp,DC=test";
    host["name"] = "WS01";
    EXPECT_EQ(calculateSalt(host), "CORP.TESThostws01.corp.test");
    host["userPrincipalName"] = "host/ws01@corp.test";
    EXPECT_EQ(calculateSalt(host), "CORP.TESThostws01.corp.test");
    domainLevelIsW2KSlot().fill([](const std::string&) { return true; });
    EXPECT_EQ(calculateSalt(host), "");

    EXPECT_EQ(calculateSalt(makeUser("Ann.Lee@corp.test")), "CORP.TESTAnn.Lee");
    EXPECT_EQ(calculateSalt(makeUser("")), "CORP.TEST");
}

}  // namespace
}  // namespace zorv
