/*
 * Replaces a file under bad conditions, such as a full disk, a file size limit or a kill, and
 * checks that the path holds complete content throughout. The fixture makes a folder with one
 * file, "old", for each test and removes it afterwards. Counting the folder's entries reveals
 * temporary files left behind. Mounting and changing owners need root.
 */
#include "safe/replace_file.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <sstream>

namespace fs = std::filesystem;

namespace {

// 256 KiB, more than both the 64 KiB disk and the 4096-byte limit below can take.
constexpr size_t LARGE = 1 << 18;

std::string contentOf(const std::string& path) {
    std::ostringstream content;
    content << std::ifstream(path).rdbuf();
    return content.str();
}

size_t filesIn(const std::string& folder) {
    return std::distance(fs::directory_iterator(folder), fs::directory_iterator());
}

// Runs `work` in a process of its own and returns how that ended, as `waitpid` tells.
int inChild(const std::function<int()>& work) {
    const pid_t child = fork();
    // `_exit` skips exit handlers and the flushing of output buffers copied from the parent.
    if (child == 0) _exit(work());
    int status = -1;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    return status;
}

class ReplacingAFile : public testing::Test {
protected:
    ReplacingAFile() {
        fs::create_directory(folder);
        std::ofstream(path) << "old";
    }
    ~ReplacingAFile() override { fs::remove_all(folder); }

    void expectUntouched() {
        EXPECT_EQ(contentOf(path), "old");
        EXPECT_EQ(filesIn(folder), 1u);
    }

    const std::string folder = "/tmp/replace_file_test";
    const std::string path = folder + "/file";
};

}  // namespace

TEST_F(ReplacingAFile, SetsContentAndAttributes) {
    // The mask would reduce 0644 to 0600 if the mode were applied at creation only.
    umask(077);
    EXPECT_EQ(replaceFile(path, "new", {.mode = 0644, .owner = 1000, .group = 1001}), 0);
    EXPECT_EQ(contentOf(path), "new");
    EXPECT_EQ(filesIn(folder), 1u);

    const auto attributes = FileReplacement::attributesOf(path, {});
    EXPECT_EQ(attributes.mode, 0644u);
    EXPECT_EQ(attributes.owner, 1000u);
    EXPECT_EQ(attributes.group, 1001u);
    EXPECT_EQ(FileReplacement::attributesOf(folder + "/absent", {.mode = 0640}).mode, 0640u);
}

TEST_F(ReplacingAFile, LeavesItWhenAskedTo) {
    {
        // The inner block ends the replacement's life, so its destructor has removed the temporary
        // file before the folder is counted.
        FileReplacement replacement;
        ASSERT_EQ(replacement.open(path, {}), 0);
        ASSERT_EQ(replacement.write("new"), 0);
        EXPECT_EQ(replacement.commit(false), EEXIST);
    }
    expectUntouched();
    EXPECT_EQ(replaceFile(folder + "/absent/file", "new", {}), ENOENT);
}

TEST_F(ReplacingAFile, LeavesItWhenTheDiskIsFull) {
    ASSERT_EQ(mount("tmpfs", folder.c_str(), "tmpfs", 0, "size=64k"), 0);
    // The mount hides the fixture's file, so the new file system needs one of its own.
    std::ofstream(path) << "old";
    EXPECT_EQ(replaceFile(path, std::string(LARGE, 'x'), {}), ENOSPC);
    expectUntouched();
    EXPECT_EQ(umount(folder.c_str()), 0);
}

TEST_F(ReplacingAFile, LeavesItAtTheLimitOfFileSizes) {
    const auto writeBeyondLimit = [&](sighandler_t handler) {
        return inChild([&] {
            // Past the limit the kernel sends SIGXFSZ. When it is ignored, `write` fails with
            // EFBIG instead; by default it kills the process.
            signal(SIGXFSZ, handler);
            const rlimit limit{4096, 4096};
            setrlimit(RLIMIT_FSIZE, &limit);
            return replaceFile(path, std::string(LARGE, 'x'), {});
        });
    };
    EXPECT_EQ(WEXITSTATUS(writeBeyondLimit(SIG_IGN)), EFBIG);
    expectUntouched();
    EXPECT_EQ(WTERMSIG(writeBeyondLimit(SIG_DFL)), SIGXFSZ);
    // The killed child ran no destructor, so its temporary file may remain and only the content is
    // checked.
    EXPECT_EQ(contentOf(path), "old");
}

TEST_F(ReplacingAFile, NeverShowsHalfAFileWhenKilled) {
    const std::string versions[] = {std::string(LARGE, 'a'), std::string(LARGE, 'b')};
    ASSERT_EQ(replaceFile(path, versions[0], {}), 0);
    for (int round = 0; round < 20; ++round) {
        const pid_t writer = fork();
        // The child never leaves this loop; the parent's SIGKILL ends it.
        if (writer == 0)
            for (size_t i = 0;; ++i) replaceFile(path, versions[i % 2], {});
        // Delays of 0 to 19 ms let the kill strike at different points of a replacement.
        usleep(1000 * round);
        // Looks once while the writer runs and once after its death.
        for (const bool killed : {false, true}) {
            if (killed) {
                kill(writer, SIGKILL);
                waitpid(writer, nullptr, 0);
            }
            const std::string content = contentOf(path);
            ASSERT_TRUE(content == versions[0] || content == versions[1]) << content.size();
        }
    }
}
