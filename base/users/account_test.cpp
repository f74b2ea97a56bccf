// Account state, password times, shadow entries and censoring.
#include <gtest/gtest.h>

#include "base/dns/test_clock.h"
#include "base/foundation/file_time.h"
#include "base/foundation/result_codes.h"
#include "base/foundation/setting.h"
#include "base/users/account_state.h"
#include "base/users/password_data.h"
#include "base/users/password_times.h"
#include "base/users/test_objects.h"

namespace zorv {
namespace {

// Sunday, 2023-01-01 00:30 UTC.
constexpr time_t SUNDAY = 1'672'533'000;
constexpr time_t HOUR = 3600;
constexpr time_t DAY = 24 * HOUR;
const std::string NEVER = std::to_string(FILE_TIME_NEVER);

std::string at(time_t offset) { return std::to_string(unixTimeToFileTime(SUNDAY + offset)); }
// Writes a duration as password settings objects do, negative and in file time units, so that
// intervalToSeconds gives `length` back.
std::string interval(time_t length) { return std::to_string(-length * FILE_TIME_UNITS_PER_SECOND); }

// Gives each test an empty configuration, the UTC zone and a clock at Sunday 00:30, so that
// expected times can be written as offsets from SUNDAY.
class AccountTest : public testing::Test {
protected:
    void SetUp() override {
        configure("");
        // TZ belongs to the process, so a zone set by one test would otherwise last into the next.
        useTimeZone("UTC0");
        clock.setWall(SUNDAY);
    }
    static void useTimeZone(const char* zone) {
        setenv("TZ", zone, 1);
        // localtime_r alone need not notice a changed TZ.
        tzset();
    }

    ShiftedClock clock;
};

TEST_F(AccountTest, ExplainsRevokedCredentialsByTheFirstConditionThatHolds) {
    using namespace result;
    saveSetting("host", "web1.corp.test", SettingAccess::open);
    // The userWorkstations rows are compared with this short name, so "WEB1" matches and "web10"
    // does not.
    saveSetting("prew2k.host", "web1", SettingAccess::open);
    // 514 is 512 plus UAC_ACCOUNT_DISABLED. With the default lockout of 30 minutes, a lock set 600
    // seconds ago holds and one set an hour ago is over. A logonHours value of 21 zero bytes
    // forbids every hour, while 20 bytes are the wrong length and are ignored.
    const struct {
        TestAttributes attributes;
        int code;
    } cases[] = {
        {{{"userAccountControl", "512"}}, UNKNOWN_ERROR},
        {{{"userAccountControl", "514"}}, ACCOUNT_DISABLED},
        {{{"userAccountControl", "514"}, {"_SysRights", "4"}}, UNKNOWN_ERROR},
        {{{"userAccountControl", "514"}, {"msDS-User-Account-Control-Computed", "16"}},
         ACCOUNT_LOCKED},
        {{{"lockoutTime", at(-600)}}, ACCOUNT_LOCKED},
        {{{"lockoutTime", at(-HOUR)}}, UNKNOWN_ERROR},
        {{{"lockoutTime", "0"}, {"_lockoutDuration", "0"}}, UNKNOWN_ERROR},
        {{{"lockoutTime", at(-DAY)}, {"_lockoutDuration", "0"}}, ACCOUNT_LOCKED},
        {{{"lockoutTime", at(-DAY)}, {"_lockoutDuration", "-9223372036854775808"}}, ACCOUNT_LOCKED},
        {{{"lockoutTime", at(-HOUR)}, {"_lockoutDuration", interval(DAY)}}, ACCOUNT_LOCKED},
        {{{"accountExpires", at(-1)}}, ACCOUNT_EXPIRED},
        {{{"accountExpires", at(DAY)}}, UNKNOWN_ERROR},
        {{{"accountExpires", "0"}, {"_maxPwdAge", NEVER}}, UNKNOWN_ERROR},
        {{{"accountExpires", NEVER}, {"_maxPwdAge", "-1"}}, UNKNOWN_ERROR},
        {{{"_maxPwdAge", at(-1)}}, PASSWORD_EXPIRED},
        {{{"_maxPwdAge", "0"}, {"pwdLastSet", "0"}}, PASSWORD_EXPIRED},
        {{{"logonHours", std::string(21, '\0')}}, LOGON_HOURS_RESTRICTED},
        {{{"logonHours", std::string(20, '\0')}}, UNKNOWN_ERROR},
        {{{"userWorkstations", "db1, WEB1 ,"}}, UNKNOWN_ERROR},
        {{{"userWorkstations", "db1,web10"}}, WORKSTATION_DENIED},
        {{{"userWorkstations", ",,"}}, WORKSTATION_DENIED},
    };
    for (const auto& c : cases)
        EXPECT_EQ(mapKrbRevokedError(testUser(c.attributes)).code, c.code)
            << testing::PrintToString(c.attributes);
}

TEST_F(AccountTest, ReadsTheLogonHourOfTheWeek) {
    // Bit 0 of byte 0 is the first hour of Sunday, and bit 7 of byte 20 is the last hour of
    // Saturday, so the two users mark both ends of the week.
    const ADObject firstHour = testUser({{"logonHours", '\x01' + std::string(20, '\0')}});
    const ADObject lastHour = testUser({{"logonHours", std::string(20, '\0') + '\x80'}});
    EXPECT_FALSE(logonHoursRestricted(firstHour));
    EXPECT_TRUE(logonHoursRestricted(lastHour));

    clock.setWall(SUNDAY - HOUR);
    EXPECT_TRUE(logonHoursRestricted(firstHour));
    EXPECT_FALSE(logonHoursRestricted(lastHour));

    // In January, Sydney has summer time.
    useTimeZone("AEST-10AEDT,M10.1.0,M4.1.0");
    // The clock still stands at Saturday 23:30, hour 167. Summer time makes it 168, which wraps to
    // 0, so the Sunday bit applies.
    EXPECT_FALSE(logonHoursRestricted(firstHour));

    configure("quorad.logonhours.local.enforcement: false");
    // At hour 0 this user would be restricted, so the result can come only from the setting.
    EXPECT_FALSE(logonHoursRestricted(lastHour));
}

TEST_F(AccountTest, WorksOutPasswordTimes) {
    configure("secedit.system.access.maximumpasswordage: 42");
    const std::pair<std::string, std::string> changed{"pwdLastSet", at(0)};
    const std::string expiry = at(42 * DAY), earliest = at(3 * DAY);
    // Times are listed as _maxPwdAge, _maxPwdAgeDisplay, _minPwdAge. 66048 is 65536 + 512, a
    // password that never expires. 262656 is 262144 + 512, a required smart card, where the
    // display time keeps the date. A maximum of -9223372036854775807 is one above the value that
    // means FOREVER, so it is a finite age, yet the expiry must come out as NEVER and not as an
    // overflowed sum.
    const struct {
        TestAttributes attributes;
        std::vector<std::string> times;
    } cases[] = {
        {{changed}, {expiry, expiry, earliest}},
        {{changed, {"userAccountControl", "66048"}}, {"-1", "-2", earliest}},
        {{changed, {"userAccountControl", "262656"}}, {"-1", expiry, earliest}},
        {{{"pwdLastSet", "0"}}, {"0", "0", "0"}},
        {{}, {"-1", "-1", "-1"}},
        {{changed, {"_PwageMax", "0"}, {"_PwageMin", interval(DAY)}}, {"-1", "-1", at(DAY)}},
        {{changed, {"_PwageMax", "-9223372036854775807"}}, {NEVER, NEVER, earliest}},
        {{changed, {"msDS-UserPasswordExpiryTimeComputed", at(DAY)}}, {at(DAY), at(DAY), earliest}},
    };
    for (const auto& c : cases) {
        const ADObject user = testUser(c.attributes);
        preparePasswordTimes(user);
        EXPECT_EQ(valuesOf(user, {"_maxPwdAge", "_maxPwdAgeDisplay", "_minPwdAge"}),
                  joinStrings(c.times, " "))
            << testing::PrintToString(c.attributes);
    }
}

TEST_F(AccountTest, RecordsTheExpiryThatAControllerTold) {
    // Starts from recognisable values, 5 for the last change and 7 for the expiry, so that a
    // result shows which of them was kept, moved or replaced.
    const auto after = [](int64_t seconds, const char* flags = "512") {
        const ADObject user =
            testUser({{"pwdLastSet", "5"}, {"_maxPwdAge", "7"}, {"userAccountControl", flags}});
        updatePasswordTimes(user, nullptr, seconds);
        return user;
    };
    const auto times = {"_maxPwdAge", "_maxPwdAgeDisplay", "pwdLastSet"};
    EXPECT_EQ(valuesOf(after(-1), times), "-1 -1 5");
    // Here the last change is overwritten too, and the 7 that stood in _maxPwdAge turns up in the
    // display time.
    EXPECT_EQ(valuesOf(after(-5), times), "-1 7 -1");
    EXPECT_EQ(valuesOf(after(DAY, "66048"), times), "-1 -2 5");
    // Dividing down to whole hours lets the test pass even if some seconds go by before the expiry
    // is stored.
    EXPECT_EQ((fileTimeToUnixTime(after(DAY)["_maxPwdAge"].toInt64()) - SUNDAY) / HOUR, 24);
}

TEST_F(AccountTest, BuildsShadowEntries) {
    // SUNDAY is day 1672533000 / 86400 = 19358, so an account that expires two days later shows
    // 19360. In the fourth row the hash in altSecurityIdentities wins over unixUserPassword. The
    // last row's password contains a line break and colons, which would split a shadow entry, so
    // NP is expected in its place.
    const struct {
        TestAttributes attributes;
        const char* entry;
    } cases[] = {
        {{{"pwdLastSet", at(0)}, {"_maxPwdAge", at(42 * DAY)}, {"accountExpires", at(2 * DAY)}},
         "NP 19358 3 42 14 -1 19360"},
        {{{"pwdLastSet", "0"}, {"userAccountControl", "66048"}, {"accountExpires", NEVER}},
         "NP 0 -1 -1 -1 -1 -1"},
        {{{"pwdLastSet", "-1"}, {"unixUserPassword", "$6$a"}}, "$6$a -1 3 90 14 -1 -1"},
        {{{"unixUserPassword", "$6$a"},
          {"altSecurityIdentities", "X509:x"},
          {"altSecurityIdentities", "vxqPasswordHash:$6$b"}},
         "$6$b 0 3 90 14 -1 -1"},
        {{{"msSFU30Password", "x\nroot::0"}}, "NP 0 3 90 14 -1 -1"},
    };
    for (const auto& c : cases) {
        const ADObject user = testUser(c.attributes);
        choosePasswordSync(user, nullptr);
        buildShadowAttrs(user, defaultOps);
        EXPECT_EQ(valuesOf(user, {"_userPassword", "_shadowLastChange", "_shadowMin", "_shadowMax",
                                  "_shadowWarning", "_shadowInactive", "_shadowExpire"}),
                  c.entry);
    }
}

TEST_F(AccountTest, CensorsEverySecret) {
    const auto censored = [] {
        const ADObject user = testUser({{"altSecurityIdentities", "vxqPasswordHash:UNIX"},
                                        {"altSecurityIdentities", "X509:card"},
                                        {"pwdLastSet", "5"}});
        // The values are markers: OFFLINE must vanish under every configuration tested, while UNIX
        // may stay only where the case allows the Unix hash.
        for (const char* name :
             {"_passwordHash", "_passwordSalt", "_userServiceTicket", "_userSalt"})
            user[name] = "OFFLINE";
        for (const char* name : {"_AltPasswordHash", "unixUserPassword", "msSFU30Password"})
            user[name] = "UNIX";
        // Runs before the censoring, so that the shadow attributes are checked as well.
        buildShadowAttrs(user, defaultOps);
        censorUser(user);
        std::string values;
        // Searches the whole object and not just the names set above, so a secret copied under
        // another name is found too.
        for (const auto& [name, attribute] : user) values += joinStrings(attribute, " ");
        return values;
    };
    const struct {
        const char* configuration;
        bool unixHash, card;
    } cases[] = {
        {"", false, false},
        {"smartcard.name.mapping: true", false, true},
        {"nss.passwd.hash: true", true, false},
    };
    for (const auto& c : cases) {
        configure(c.configuration);
        const std::string values = censored();
        EXPECT_EQ(values.find("OFFLINE"), values.npos) << c.configuration;
        EXPECT_EQ(values.find("UNIX") != values.npos, c.unixHash) << c.configuration;
        EXPECT_EQ(values.find("X509:card") != values.npos, c.card) << c.configuration;
    }
}

TEST_F(AccountTest, ReadsThePacValidationMode) {
    // Case does not matter in the setting. "true" is not the name of a mode, so it means disabled.
    for (const auto& [text, mode] : {std::pair("EnForced", PacValidation::enforced),
                                     std::pair("enabled", PacValidation::enabled),
                                     std::pair("true", PacValidation::disabled)}) {
        configure(std::string("krb5.pac.validation: ") + text);
        EXPECT_EQ(getPacValidationMode(), mode) << text;
    }
}

}  // namespace
}  // namespace zorv
