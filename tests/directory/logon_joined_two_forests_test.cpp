#include "tests/directory/sample_agent.h"
#include "tests/directory/sample_logon.h"

namespace zorv {
namespace {

class PasswordLogon : public SampleAgentTest {
protected:
    static void SetUpTestSuite() {
        olga = addForeignUser("olga");
        withAccounts(VS(R"py(
group("callers", LOCAL, "<SID=%1$s>")
unix_user("olga", 12001, "foreign:True", "upn:olga@other.test", account_sid="%1$s")
policy("lockoutThreshold", 3)
for name in "disabled", "moved", "locked", "expired", "stale", "renamed", "gone", "reborn", "typo":
    user(name)
)py",
                        olga.c_str()));
    }

    static inline std::string olga;
};

TEST_F(PasswordLogon, GivesEachAccountItsCode) {
    startAgent();
    // The agent knows the accounts as they were before.
    for (const char* name :
         {"disabled", "moved", "locked", "expired", "stale", "renamed", "gone", "reborn"})
        ASSERT_EQ(logOn(name), 0) << name;
    withAccounts(R"py(
change("disabled", "userAccountControl", 514)
change("moved", "userAccountControl", 514); sam.rename(dn("moved"), "CN=moved,CN=Users,DC=corp,DC=test")
change("expired", "accountExpires", 130000000000000000)
change("stale", "pwdLastSet", 0)
change("renamed", "sAMAccountName", "married"); change("renamed", "userPrincipalName", "married@corp.test")
sam.deleteuser("gone"); sam.deleteuser("reborn"); user("reborn")
)py");
    const struct {
        std::string name, password;
        int code;
    } cases[] = {
        {"ann", SAMPLE_PASSWORD, 0},
        {"CORP\\ANN", SAMPLE_PASSWORD, 0},
        {"ann", "", result::INVALID_PASSWORD},
        {"typo", "Wrong.pass1", result::INVALID_PASSWORD},
        {"cy.cooper@corp.test", SAMPLE_PASSWORD, 0},
        {"disabled", SAMPLE_PASSWORD, result::ACCOUNT_DISABLED},
        {"moved", SAMPLE_PASSWORD, result::ACCOUNT_DISABLED},
        {"locked", "one", result::INVALID_PASSWORD},
        {"locked", "two", result::INVALID_PASSWORD},
        {"locked", "three", result::INVALID_PASSWORD},
        {"locked", SAMPLE_PASSWORD, result::ACCOUNT_LOCKED},
        {"expired", SAMPLE_PASSWORD, result::ACCOUNT_EXPIRED},
        {"stale", SAMPLE_PASSWORD, result::PASSWORD_EXPIRED},
        {"renamed", SAMPLE_PASSWORD, result::INVALID_USER},
        {"married", SAMPLE_PASSWORD, 0},
        {"gone", SAMPLE_PASSWORD, result::INVALID_USER},
        // The new account must not get the identity of the cached one.
        {"reborn", SAMPLE_PASSWORD, result::INVALID_USER},
        {"reborn", SAMPLE_PASSWORD, 0},
        {"olga@other.test", SAMPLE_PASSWORD, 0},
        {"olga@other.test", "Wrong.pass1", result::INVALID_PASSWORD},
    };
    for (const auto& c : cases)
        EXPECT_EQ(logOn(c.name, c.password), c.code) << c.name << " with " << c.password;
    EXPECT_EQ(withAccounts("print(values('typo', 'badPwdCount')[0].decode())"), Texts{"1"});
    EXPECT_THAT(valuesIn(findUserByName("olga"), "_groupSidList"),
                testing::Contains(sidOfAccount("callers")));
}

TEST_F(PasswordLogon, WorksBehindAOneWayTrust) {
    makeTrustOneWay();
    startAgent();
    for (const char* name : {"olga", "olga@other.test"}) {
        EXPECT_EQ(logOn(name, "Wrong.pass1"), result::INVALID_PASSWORD) << name;
        EXPECT_EQ(logOn(name), 0) << name;
    }
    EXPECT_EQ(logOn("nobody@other.test"), result::INVALID_USER);
    // Only the PAC tells her groups in her own domain.
    EXPECT_THAT(valuesIn(findUserByName("olga"), "_groupSidList"),
                testing::Contains(SID(olga).domainSID().toMSString() + "-513"));
}

TEST_F(PasswordLogon, GoesOnWithTheSecondController) {
    startAgent();
    ASSERT_EQ(logOn("bob"), 0);
    stopController("DC1");
    EXPECT_EQ(logOn("bob"), 0);
    stopController("DC2");
    EXPECT_EQ(logOn("bob"), result::NETWORK_ERROR);
}

}  // namespace
}  // namespace zorv
