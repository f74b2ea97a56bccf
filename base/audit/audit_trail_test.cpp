/*
 * Sends events through `SetAuditTrailEvent` and compares what arrives in the test library and in
 * the log. All tests go through `record`, which clears the output, applies a configuration for one
 * event and takes it back. Most start from the sample event `GRANTED` and change only what they
 * are about. The library is loaded inside the test process, so it has to be in place before the
 * first event.
 */
#include "base/audit/audit_trail.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <map>

#include "base/audit/test_trail.h"

namespace zorv {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// What one event led to: the returned code and the text each output received, empty if it received
// nothing.
struct Outcome {
    int result;
    std::string library;
    std::string log;
};

// The library is installed once for the whole suite, because a process that has loaded it does not
// load it again. The installation's name is removed after each test so that the next one starts
// without it.
class AuditTrail : public testing::Test {
protected:
    static void SetUpTestSuite() { installLibrary(); }
    ~AuditTrail() override { unsetenv("ATSX_INSTALLATION"); }

    using Configuration = std::map<std::string, std::string>;

    static Outcome record(const AuditTrailEvent& event, const Configuration& configuration = {}) {
        prepareOutput();
        for (const auto& [key, value] : configuration) Props().setProperty(key, value);
        const int result = SetAuditTrailEvent(event);
        // Properties belong to the process, so a setting left behind would steer the following
        // events.
        for (const auto& [key, value] : configuration) Props().deleteProperty(key);
        return {result, libraryOutput(), logOutput()};
    }
};

TEST_F(AuditTrail, ReachesTheLibraryAndTheLog) {
    setenv("ATSX_INSTALLATION", "north", 1);
    const Outcome outcome = record(GRANTED);
    EXPECT_EQ(outcome.result, 0);
    EXPECT_EQ(outcome.library,
              "Send Velmora Suite/Trusted Path/2700 time=5s123456 machine=web1 user=ann session=s1 "
              "pid=77 [ldap/dc1]\n");
    // The log gives the time in milliseconds: 5 s and 123456 µs make 5123. The number 23700 is 7 *
    // 3000 + 2700, from the category's number and the event's id.
    EXPECT_EQ(outcome.log,
              "AUDIT_TRAIL|Velmora Suite|Trusted Path|1.0|2700|Trusted path granted|5|user=ann "
              "pid=77 utc=5123 velmoraEventID=23700 SXSessID=s1 SXInst=north status=GRANTED "
              "server=ldap/dc1\n");
}

TEST_F(AuditTrail, GoesWhereTheConfigurationSays) {
    const std::string all = "audittrail.targets";
    const std::string own = "audittrail.Velmora_Suite.Trusted_Path.targets";
    const std::string overrides = "audittrail.Velmora_Suite.Trusted_Path.overrides";
    // Target 4 is neither output, yet it isn't 0 either: the event passes the check for missing
    // targets, reaches nothing and still returns 0. An own setting counts only for the bits in
    // `overrides`, so 1 over 2 gives 2 without a mask, 3 with mask 1, and 1 with mask 3. An own
    // setting of -1 means "not set", and the mask is then ignored.
    const struct {
        Configuration configuration;
        bool library, log;
    } cases[] = {
        {{}, true, true},
        {{{all, "0"}}, false, false},
        {{{all, "1"}}, true, false},
        {{{all, "2"}}, false, true},
        {{{all, "4"}}, false, false},
        {{{all, "2"}, {own, "1"}}, false, true},
        {{{all, "2"}, {own, "1"}, {overrides, "1"}}, true, true},
        {{{all, "2"}, {own, "1"}, {overrides, "3"}}, true, false},
        {{{all, "2"}, {own, "-1"}, {overrides, "3"}}, false, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.configuration));
        const Outcome outcome = record(GRANTED, c.configuration);
        EXPECT_EQ(outcome.result, 0);
        EXPECT_EQ(outcome.library != "", c.library);
        EXPECT_EQ(outcome.log != "", c.log);
    }
}

TEST_F(AuditTrail, KeepsTheComputersLogonsFromTheLibrary) {
    const Configuration joined{
        {"kset.domain", "exa.test"}, {"kset.host", "ann.exa.test"}, {"kset.prew2k.host", "ANN"}};
    Configuration joinedWithAll = joined;
    joinedWithAll["audittrail.Velmora_Suite.Trusted_Path.machinecred.skipsx"] = "FALSE";
    AuditTrailEvent computer = GRANTED;
    computer.user = "ANN$@EXA.TEST";

    // The computer's logon is kept from the library only; the next line shows that the log still
    // gets it.
    EXPECT_EQ(record(computer, joined).library, "");
    EXPECT_NE(record(computer, joined).log, "");
    EXPECT_NE(record(computer, joinedWithAll).library, "");
    // The user "ann" resembles the host's name but is not its account, so the event is passed on.
    EXPECT_NE(record(GRANTED, joined).library, "");
    EXPECT_NE(record(computer).library, "") << "this host has no account";
}

TEST_F(AuditTrail, EscapesWhatOthersWrote) {
    AuditTrailEvent event = GRANTED;
    // Unescaped, the line break would make the rest of the name look like an audit line of its
    // own.
    event.user = "eve\nAUDIT_TRAIL|x";
    event.session = "a b=c";
    // The "%s" in the value must come out unchanged, which shows that a parameter is never used as
    // a format. The two bytes of the accented letter are not escaped either.
    event.parameters = {"a=b|c\\d\r\x1b\x7f 100%s \xC3\xA9"};
    setenv("ATSX_INSTALLATION", "n|1", 1);
    const Outcome outcome = record(event);
    EXPECT_EQ(outcome.log,
              "AUDIT_TRAIL|Velmora Suite|Trusted Path|1.0|2700|Trusted path granted|5|"
              "user=eve\\nAUDIT_TRAIL\\|x pid=77 utc=5123 velmoraEventID=23700 SXSessID=a b\\=c "
              "SXInst=n\\|1 status=GRANTED server=a\\=b\\|c\\\\d\\r\\x1B\\x7F 100%s \xC3\xA9\n");
    EXPECT_THAT(outcome.library, HasSubstr("[a=b|c\\d\r\x1b\x7f 100%s \xC3\xA9]")) << "as it is";
}

TEST_F(AuditTrail, FillsInWhatIsLeftOut) {
    const AuditTrailEvent event{
        .category = "Trusted Path", .id = 2700, .user = "ann", .parameters = {"dc1"}};
    const std::string session = "01234567-89ab-cdef-0123-456789ABCDEF";
    const time_t before = time(nullptr);
    setenv("SX_SESSION_ID", session.c_str(), 1);
    const Outcome outcome = record(event);
    EXPECT_THAT(outcome.library,
                HasSubstr(" session=" + session + " pid=" + std::to_string(getpid()) + " "));
    EXPECT_THAT(outcome.library, Not(HasSubstr("machine= ")));
    const std::string time = outcome.library.substr(outcome.library.find("time=") + 5);
    // `stoll` stops at the "s" after the seconds, so only whole seconds are compared. The upper
    // bound leaves a minute for a slow machine.
    EXPECT_GE(std::stoll(time), before);
    EXPECT_LE(std::stoll(time), before + 60);

    // The same GUID in braces is not accepted, so the event has no session: the library reports
    // "none" and the log "N/A".
    setenv("SX_SESSION_ID", ("{" + session + "}").c_str(), 1);
    const Outcome without = record(event);
    EXPECT_THAT(without.library, HasSubstr(" session=none "));
    EXPECT_THAT(without.log, HasSubstr(" SXSessID=N/A SXInst=N/A "));
}

TEST_F(AuditTrail, SaysWhyAnEventIsNotRecorded) {
    const auto changed = [](auto change) {
        AuditTrailEvent event = GRANTED;
        change(event);
        return event;
    };
    // An incomplete event reaches neither output. The other cases fail in the log only, after the
    // library has received the event. "PAM" is a known category without an event 2700, and 2701
    // needs two parameters where the sample has one.
    const struct {
        AuditTrailEvent event;
        int result;
        bool library;
    } cases[] = {
        {changed([](auto& e) { e.product = ""; }), AUDIT_TRAIL_INCOMPLETE, false},
        {changed([](auto& e) { e.category = ""; }), AUDIT_TRAIL_INCOMPLETE, false},
        {changed([](auto& e) { e.user = ""; }), AUDIT_TRAIL_INCOMPLETE, false},
        {changed([](auto& e) { e.category = "trusted path"; }), AUDIT_TRAIL_UNKNOWN_CATEGORY, true},
        {changed([](auto& e) { e.category = "PAM"; }), AUDIT_TRAIL_UNKNOWN_EVENT, true},
        {changed([](auto& e) { e.id = 2701; }), AUDIT_TRAIL_WRONG_PARAMETERS, true},
        {changed([](auto& e) { e.parameters.clear(); }), AUDIT_TRAIL_WRONG_PARAMETERS, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.event.category);
        const Outcome outcome = record(c.event);
        EXPECT_EQ(outcome.result, c.result);
        EXPECT_EQ(outcome.library.starts_with("Send"), c.library);
        EXPECT_EQ(outcome.log, "");
    }
}

TEST_F(AuditTrail, TakesTimeAndProcessOfAMonitoredProgram) {
    AuditTrailEvent event = GRANTED;
    event.category = "Sentrel Advanced Monitoring";
    event.id = 200;
    // The third value is the time and the sixth the process id, and both replace those of the
    // sample event. So pid 77 becomes 4711, and 9 s and 8000 µs become utc=9008.
    event.parameters = {
        59,   -2, AtapiTime{9, 8000}, "eve@exa.test", 1u, uint64_t{4711}, 1u, 0u, 0u, "/",
        "id", 1,  int64_t{-5}};
    const Outcome outcome = record(event);
    EXPECT_THAT(outcome.library,
                StartsWith("Send Velmora Suite/Sentrel Advanced Monitoring/200 time=9s8000 "
                           "machine=web1 user=ann session=s1 pid=4711 [i32:59] [i32:-2] [9s8000] "
                           "[eve@exa.test] [u32:1] [u64:4711] "));
    EXPECT_THAT(outcome.log, HasSubstr("pid=4711 utc=9008 "));
    EXPECT_THAT(outcome.log, HasSubstr("syscall=59 exitcode=-2 timestamp=9.008 auid=eve uid=1 "
                                       "procid=4711 ppid=1 gid=0 euid=0 cwd=/ cmd=id argc=1 "
                                       "args=-5\n"));

    // The library takes more types than the log.
    std::ranges::copy(std::vector<AuditTrailParam>{AuditUint16{70000}, AuditInt16{-2},
                                                   AuditByte{0x1ff}, AuditWideChar{0x20ac}, 1.5},
                      event.parameters.begin() + 6);
    // Five values were replaced from position 6 on, so there are still 13. The count is therefore
    // right, and it is the type that the log refuses.
    const auto refused = record(event);
    EXPECT_EQ(refused.result, AUDIT_TRAIL_UNSUPPORTED_TYPE);
    EXPECT_THAT(refused.library,
                HasSubstr("[type1:70000] [type4:-2] [type10:511] [type11:8364] [float:1.5]"));
    EXPECT_EQ(refused.log, "");

    // With two values left, the positions for time, user and process no longer exist. They are
    // skipped, and the log then rejects the event because 2 is not 13.
    event.parameters.resize(2);
    EXPECT_EQ(record(event).result, AUDIT_TRAIL_WRONG_PARAMETERS);
}

}  // namespace
}  // namespace zorv
