/*
 * Tests `FileLogging` on real files in a directory that the fixture empties before each test. The
 * tests write short words and mostly compare what the files then hold, reduced to the last word of
 * each line. Since the directory is fixed, two runs at the same time would disturb each other.
 */
#include "base/foundation/log_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <zlib.h>

#include <filesystem>
#include <fstream>
#include <map>

using namespace zorv;
using testing::ElementsAre;

namespace {

const std::string PATH = "/tmp/log/test.log";

class LogFile : public testing::Test {
protected:
    LogFile() {
        std::filesystem::remove_all("/tmp/log");
        std::filesystem::create_directory("/tmp/log");
    }

    // Any line exceeds one byte, and each is written at once, so each `write` rotates the file
    // unless `count` is 0.
    static LogFileSettings settings(int count, bool zip) {
        return {
            .path = PATH, .maximumSize = 1, .maximumCount = count, .zip = zip, .flushFrequency = 1};
    }

    // The last word of each line; zlib reads plain files as they are.
    static std::string words(const std::string& path) {
        std::string result;
        const gzFile file = gzopen(path.c_str(), "r");
        char line[2048];
        while (gzgets(file, line, sizeof line)) {
            const std::string text(line);
            // Cuts out what lies between the last space and the newline: in "p: a\n", 5 characters
            // long, the space is at 2, which leaves 5 - 2 - 2 = 1 character from 3 on.
            result += text.substr(text.rfind(' ') + 1, text.size() - text.rfind(' ') - 2);
        }
        gzclose(file);
        return result;
    }

    static std::map<std::string, std::string> files() {
        std::map<std::string, std::string> result;
        for (const auto& entry : std::filesystem::directory_iterator("/tmp/log"))
            result[entry.path().filename()] = words(entry.path());
        return result;
    }

    using Files = std::map<std::string, std::string>;
};

}  // namespace

TEST_F(LogFile, OldFilesMoveOnAndTheOldestGoes) {
    FileLogging log;
    ASSERT_EQ(log.configure(settings(2, false)), 0);
    // "a" goes to .1, then to .2 when "b" takes .1, and is removed when "c" arrives.
    for (const char* word : {"a", "b", "c"}) EXPECT_TRUE(log.write(word));
    EXPECT_EQ(files(), (Files{{"test.log", ""}, {"test.log.1", "c"}, {"test.log.2", "b"}}));
}

TEST_F(LogFile, OldFilesAreCompressed) {
    FileLogging log;
    ASSERT_EQ(log.configure(settings(3, false)), 0);
    // Moved aside uncompressed, this file keeps its plain form while later ones push it on to .3.
    log.write("plain");
    ASSERT_EQ(log.configure(settings(3, true)), 0);
    for (const char* word : {"a", "b"}) log.write(word);
    EXPECT_EQ(files(), (Files{{"test.log", ""},
                              {"test.log.1.gz", "b"},
                              {"test.log.2.gz", "a"},
                              {"test.log.3", "plain"}}));
    struct stat zipped;
    ASSERT_EQ(stat((PATH + ".1.gz").c_str(), &zipped), 0);
    EXPECT_EQ(zipped.st_mode & 07777, 0644u);
    // A gzip file begins with this byte. `words` couldn't tell, as it reads plain files too.
    EXPECT_EQ(std::ifstream(PATH + ".1.gz").get(), 0x1f);
}

TEST_F(LogFile, SurvivesWhenItCannotBeCompressed) {
    // A directory with a file in it can be neither unlinked nor replaced by a rename, so the
    // compressed file can't take its name.
    std::filesystem::create_directory(PATH + ".1.gz");
    std::ofstream(PATH + ".1.gz/occupied");
    FileLogging log;
    ASSERT_EQ(log.configure(settings(1, true)), 0);
    log.write("a");
    EXPECT_EQ(words(PATH + ".1"), "a");
}

TEST_F(LogFile, GrowsWhenNoOldFilesAreKept) {
    FileLogging log;
    ASSERT_EQ(log.configure(settings(0, false)), 0);
    for (const char* word : {"a", "b"}) log.write(word);
    EXPECT_EQ(files(), (Files{{"test.log", "ab"}}));
}

TEST_F(LogFile, HoldsLinesBackUntilTheyAreEnough) {
    FileLogging log;
    LogFileSettings three = settings(0, false);
    three.flushFrequency = 3;
    ASSERT_EQ(log.configure(three), 0);
    // The third line reaches the frequency and brings out all three; the fourth waits in the
    // buffer again.
    const char* expected[] = {"", "", "abc", "abc"};
    for (int i = 0; i < 4; ++i) {
        log.write(std::string(1, char('a' + i)));
        EXPECT_EQ(words(PATH), expected[i]);
    }
    log.flushForExit();
    log.write("e");
    EXPECT_EQ(words(PATH), "abcde") << "nothing is held back any more";
}

TEST_F(LogFile, IsWritableByItsOwnerOnly) {
    // The umask belongs to the whole process, so it is put back as soon as the file exists.
    const mode_t before = umask(0);
    FileLogging log;
    ASSERT_EQ(log.configure(settings(0, false)), 0);
    umask(before);
    struct stat status;
    ASSERT_EQ(stat(PATH.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0644u);

    // The file must not be empty, because opening an empty file sets its mode again.
    log.write("a");
    ASSERT_EQ(chmod(PATH.c_str(), 0640), 0);
    ASSERT_EQ(log.configure(settings(0, false)), 0);
    ASSERT_EQ(stat(PATH.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0640u) << "the administrator's choice";
}

TEST_F(LogFile, LinesHeldBackFollowWhenAnotherProcessMovesTheFile) {
    FileLogging slow, busy;
    LogFileSettings two = settings(3, true);
    two.flushFrequency = 2;
    ASSERT_EQ(slow.configure(two), 0);
    slow.write("a");
    ASSERT_EQ(busy.configure(settings(3, true)), 0);
    // Moves the file aside while "a" is still in the buffer of `slow`. At "c", `slow` finds
    // another file at the path, opens it and writes "a" and "c" there.
    busy.write("b");
    slow.write("c");
    EXPECT_EQ(files(), (Files{{"test.log", ""}, {"test.log.1.gz", "ac"}, {"test.log.2.gz", "b"}}));
}

// Each process moves files aside as soon as one line is in them, so that they meet all the time.
TEST_F(LogFile, ProcessesThatShareItLoseNoLine) {
    constexpr int PROCESSES = 4;
    constexpr int LINES = 200;
    for (int process = 0; process < PROCESSES; ++process)
        if (fork() == 0) {
            FileLogging log;
            // As many old files are kept as there are lines, 4 * 200 = 800, so rotation removes
            // none of them.
            if (log.configure(settings(PROCESSES * LINES, false)) != 0) _exit(1);
            for (int line = 0; line < LINES; ++line) log.write("x");
            _exit(0);
        }
    for (int status, process = 0; process < PROCESSES; ++process) {
        wait(&status);
        EXPECT_EQ(status, 0);
    }
    size_t found = 0;
    // Each line adds one "x", so the total length counts the lines, however many share a file.
    for (const auto& [name, content] : files()) found += content.size();
    EXPECT_EQ(found, size_t{PROCESSES * LINES});
}
