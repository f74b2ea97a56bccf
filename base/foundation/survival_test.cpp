// Processes that save the same things at once. One is killed, one may write small files only, and
// in the end the disk is full. Whatever was reported as saved must be there, or something later.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <filesystem>
#include <functional>
#include <thread>

#include "base/foundation/exception.h"
#include "base/foundation/files.h"
#include "base/foundation/properties.h"
#include "base/foundation/setting.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;

constexpr int WRITERS = 5, KILLED = 0, LIMITED = 1;
constexpr int MOST_SAVES = 100'000;
constexpr size_t FILE_LIMIT = 700;

int64_t now() { return std::chrono::steady_clock::now().time_since_epoch().count(); }

struct Save {
    int64_t start;
    int64_t end = 0;
    bool succeeded = false;
};

// What the writers tell about their work, in memory that outlives them.
struct Report {
    std::atomic<bool> stop;
    std::atomic<int> count[WRITERS];
    Save saves[WRITERS][MOST_SAVES];
};

// Texts differ in their length, and a part of one can't be taken for the whole.
std::string textOf(int writer, int number) {
    std::string text = std::to_string(writer) + ":" + std::to_string(number) + ":";
    return text + std::string(number % 2 ? 900 : 100, 'x') + "end";
}

class SurvivalTest : public testing::Test {
protected:
    void SetUp() override {
        std::filesystem::create_directories(FOLDER);
        ASSERT_EQ(mount("tmpfs", FOLDER, "tmpfs", 0, "size=256k,mode=755"), 0);
        void* shared = mmap(nullptr, sizeof(Report), PROT_READ | PROT_WRITE,
                            MAP_SHARED | MAP_ANONYMOUS, -1, 0);
        ASSERT_NE(shared, MAP_FAILED);
        report = new (shared) Report;
    }

    void TearDown() override {
        munmap(report, sizeof(Report));
        umount(FOLDER);
    }

    void run(const std::function<bool(int writer, int number)>& save) {
        pid_t writers[WRITERS];
        for (int i = 0; i < WRITERS; ++i)
            if ((writers[i] = fork()) == 0) write(i, save);
        std::this_thread::sleep_for(300ms);
        kill(writers[KILLED], SIGKILL);
        waitpid(writers[KILLED], nullptr, 0);
        afterKill();
        std::this_thread::sleep_for(300ms);
        // Else there is nothing to survive.
        awaitSaves(20, [](const Save& save) { return save.succeeded; });
        const int64_t full = fillDisk();
        awaitSaves(10, [&](const Save& save) {
            return save.end && !save.succeeded && save.start > full;
        });
        report->stop = true;
        for (int i = KILLED + 1; i < WRITERS; ++i) {
            int status = -1;
            waitpid(writers[i], &status, 0);
            EXPECT_EQ(status, 0);
        }
    }

    // No save that succeeded may have begun after the one that wrote `text` was over.
    void expectLatest(const std::string& text, std::initializer_list<int> writers) {
        int writer = -1, number = -1;
        ASSERT_EQ(sscanf(text.c_str(), "%d:%d:", &writer, &number), 2) << text;
        ASSERT_EQ(text, textOf(writer, number));
        const Save& last = report->saves[writer][number];
        for (const int i : writers)
            for (int n = 0; n < report->count[i]; ++n) {
                const Save& other = report->saves[i][n];
                ASSERT_FALSE(other.succeeded && last.end && other.start > last.end)
                    << text.substr(0, 12) << " stands in place of " << i << ":" << n;
            }
    }

    virtual void afterKill() {}

    static constexpr const char* FOLDER = "/var/velmorix";
    Report* report = nullptr;

private:
    [[noreturn]] void write(int writer, const std::function<bool(int, int)>& save) {
        if (writer == LIMITED) {
            const rlimit limit{FILE_LIMIT, FILE_LIMIT};
            setrlimit(RLIMIT_FSIZE, &limit);
            signal(SIGXFSZ, SIG_IGN);
        }
        for (int n = 0; n < MOST_SAVES && !report->stop; ++n) {
            Save& entry = report->saves[writer][n];
            entry.start = now();
            report->count[writer] = n + 1;
            entry.succeeded = save(writer, n);
            entry.end = now();
        }
        _exit(0);
    }

    // Waits until more than `wanted` saves fit, which takes a while on a busy machine.
    void awaitSaves(int wanted, const std::function<bool(const Save&)>& fits) {
        const int64_t end = now() + std::chrono::nanoseconds(60s).count();
        int found;
        do {
            std::this_thread::sleep_for(100ms);
            found = 0;
            for (int i = 0; i < WRITERS; ++i)
                found += std::count_if(report->saves[i], report->saves[i] + report->count[i], fits);
        } while (found <= wanted && now() < end);
        EXPECT_GT(found, wanted);
    }

    // Takes what the writers free as well. Returns the time from which on the disk is full.
    static int64_t fillDisk() {
        const int filler =
            open((std::string(FOLDER) + "/filler").c_str(), O_WRONLY | O_CREAT, 0600);
        char block[4096] = {};
        int64_t full = now();
        for (const int64_t end = full + std::chrono::nanoseconds(200ms).count(); now() < end;)
            if (::write(filler, block, sizeof block) > 0) full = now();
        close(filler);
        return full;
    }
};

TEST_F(SurvivalTest, Settings) {
    run([](int writer, int number) {
        try {
            saveSetting("site", textOf(writer, number), SettingAccess::open);
            return true;
        } catch (const IOException&) {
            return false;
        }
    });
    expectLatest(loadSettingFileOnly("site"), {0, 1, 2, 3, 4});
}

class PropertySurvivalTest : public SurvivalTest {
protected:
    // The dead writer may have left its lock; nobody waits the minute here.
    void afterKill() override {
        const timespec old[2] = {{1000, 0}, {1000, 0}};
        utimensat(AT_FDCWD, (path + ".lock").c_str(), old, 0);
    }

    const std::string path = std::string(FOLDER) + "/save.conf";
};

TEST_F(PropertySurvivalTest, Properties) {
    const std::string header = "# Written by hand\nother: 1\n";
    writeFile(path, header);
    run([&](int writer, int number) {
        static Properties& properties = *new Properties;
        if (number == 0) properties.load(path);
        properties.setProperty("all", textOf(writer, number));
        properties.setProperty("own." + std::to_string(writer), textOf(writer, number));
        return properties.saveProperty(path) == 0;
    });
    Properties saved;
    ASSERT_TRUE(saved.load(path));
    EXPECT_TRUE(readFile(path).starts_with(header));
    expectLatest(saved.getProperty("all"), {0, 1, 2, 3, 4});
    for (int writer = 0; writer < WRITERS; ++writer)
        if (saved.keyExists("own." + std::to_string(writer)))
            expectLatest(saved.getProperty("own." + std::to_string(writer)), {writer});
}

}  // namespace
}  // namespace zorv
