/*
 * Reads files whose reported size is zero, exact or enormous, and checks content, limit and error
 * value.
 */
#include "safe/read_file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cerrno>

namespace {

// Opens by path for the tests; the `::` below selects the function under test instead of this
// overload.
int readAll(const std::string& path, std::string* bytes, size_t limit = SIZE_MAX) {
    const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    const int error = ::readAll(descriptor, bytes, limit);
    close(descriptor);
    return error;
}

TEST(ReadAll, TakesFilesWhateverTheirSizeSays) {
    std::string bytes;
    // The kernel reports size 0 for this file, though it has content, which starts with the
    // process id.
    EXPECT_EQ(readAll("/proc/self/stat", &bytes), 0);
    EXPECT_EQ(bytes.substr(0, bytes.find(' ')), std::to_string(getpid()));

    const std::string path = testing::TempDir() + "read_file_test";
    const int descriptor = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    ASSERT_EQ(write(descriptor, "abcd", 4), 4);
    EXPECT_EQ(readAll(path, &bytes, 4), 0);
    EXPECT_EQ(bytes, "abcd");
    EXPECT_EQ(readAll(path, &bytes, 3), EFBIG);

    // A hole of a terabyte must not cost memory.
    ASSERT_EQ(ftruncate(descriptor, 1L << 40), 0);
    close(descriptor);
    // The first step would be a terabyte, but the limit cuts it to 1001 bytes.
    EXPECT_EQ(readAll(path, &bytes, 1000), EFBIG);
    EXPECT_LE(bytes.capacity(), 10000u);
    // A directory opens for reading; only `read` refuses it.
    EXPECT_EQ(readAll("/", &bytes), EISDIR);
}

}  // namespace
