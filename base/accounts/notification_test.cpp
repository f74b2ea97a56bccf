#include "base/accounts/notification.h"

#include <thread>

#include "base/accounts/test_accounts.h"

namespace zorv {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

constexpr char COMMAND[] = "/usr/local/bin/notify";
const std::string BASE = R"(/usr/local/bin/notify -c "host1$" -z "ZONE" )";
// Without the blanks.
constexpr int BASE_LENGTH = 39;

class Notification : public AccountFilesTest {
protected:
    Notification() {
        fs::remove_all("/tmp/runs");
        fs::create_directories("/tmp/runs");
        install("#!/bin/sh\necho \"$0 $*\" >/tmp/run.$$ && mv /tmp/run.$$ /tmp/runs\n");
        Props().setProperty("kset.prew2k.host", "host1");
        Props().setProperty("quorad.local.account.notification.cli", COMMAND);
    }

    static void install(const std::string& script, mode_t mode = 0755) {
        writeFile(COMMAND, script, mode);
    }
    static void limitTo(int length) {
        Props().setProperty("quorad.local.account.notification.cli.arg.length.max",
                            std::to_string(length));
    }

    // The lists of each run, as the events tell them. The command must have got the same.
    std::vector<std::string> notify(const UserChanges& changes) {
        invokeNotificationCli(changes, [] { return "ZONE"; });
        std::vector<std::string> lists;
        std::multiset<std::string> told;
        for (const std::string& event : takeEvents()) {
            const bool started = event.starts_with("600 " + BASE);
            lists.push_back(started ? event.substr(4 + BASE.size()) : event);
            if (started) told.insert(event.substr(4) + "\n");
        }
        EXPECT_TRUE(awaitRuns(told.size()) == told);
        return lists;
    }

    static std::multiset<std::string> awaitRuns(size_t count) {
        std::multiset<std::string> runs;
        for (; runs.size() < count; std::this_thread::sleep_for(std::chrono::milliseconds(5))) {
            for (const auto& run : fs::directory_iterator("/tmp/runs")) {
                runs.insert(readFile(run.path()));
                fs::remove(run);
            }
        }
        return runs;
    }
};

TEST_F(Notification, SpreadsTheListsOverRunsWithinTheLimit) {
    const UserChanges changes{{"al", "bo", "cy"}, {"di"}, {}, {"edward"}};
    EXPECT_THAT(notify({}), ElementsAre());
    EXPECT_THAT(notify(changes), ElementsAre("-n al,bo,cy -l di -r edward"));
    limitTo(BASE_LENGTH + 9);
    EXPECT_THAT(notify(changes), ElementsAre("-n al,bo", "-n cy -l di", "-r edward"));
    limitTo(BASE_LENGTH + 8);
    EXPECT_THAT(notify(changes), ElementsAre("-n al,bo", "-n cy", "-l di",
                                             StartsWith("601 The notification command line")));
}

TEST_F(Notification, HandsOverTenThousandNames) {
    UserChanges changes;
    for (int i = 0; i < 10000; ++i) changes.added.insert(VS("a_user_with_a_long_name_%05d", i));
    limitTo(1 << 30);
    invokeNotificationCli(changes, [] { return "ZONE"; });
    const std::vector<std::string> events = takeEvents();
    EXPECT_THAT(events, testing::Each(StartsWith("600 ")));

    std::vector<std::string> names;
    for (const std::string& run : awaitRuns(events.size()))
        for (const std::string& name : tokenize(run.substr(BASE.size() + 3), ",\n"))
            names.push_back(name);
    EXPECT_TRUE(std::ranges::equal(names, changes.added));
}

TEST_F(Notification, ReportsACommandThatIsNotRun) {
    install("#!/no/such/shell\n");
    EXPECT_THAT(notify({.added = {"al"}}), ElementsAre("601 No such file or directory"));
    install("#!/bin/sh\n", 0775);
    EXPECT_THAT(notify({.added = {"al"}}), ElementsAre(HasSubstr("cannot be trusted")));
    EXPECT_THAT(readFile(ACCOUNTS_LOG), HasSubstr("newAddedList: al"));
}

}  // namespace
}  // namespace zorv
