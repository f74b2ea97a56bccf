#include "safe/secure_open.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <thread>

namespace fs = std::filesystem;

namespace {

std::string contentOf(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

class SecureOpening : public testing::Test {
protected:
    SecureOpening() { fs::create_directory(folder); }
    ~SecureOpening() override { fs::remove_all(folder); }

    std::string make(const std::string& name, mode_t mode = 0644, uid_t owner = 0) {
        const std::string path = folder + name;
        std::ofstream(path) << "content";
        EXPECT_EQ(chmod(path.c_str(), mode), 0);
        EXPECT_EQ(chown(path.c_str(), owner, 0), 0);
        return path;
    }

    // Of the strict and of the lenient functions.
    using Results = std::pair<int, int>;

    static Results read(const std::string& path) {
        int strict = -1, lenient = -1;
        if (FILE* stream = SecureFOpenForReading(path.c_str(), &strict)) fclose(stream);
        if (FILE* stream = FOpenForReading(path.c_str(), &lenient)) fclose(stream);
        return {strict, lenient};
    }

    int write(const std::string& path, WriteMode how,
              decltype(SecureFOpenForWriting) openStream = SecureFOpenForWriting) {
        int result = -1;
        FILE* stream = openStream(path.c_str(), 0600, how, &result);
        EXPECT_EQ(stream != nullptr, result == SECURE_OPEN_OK);
        if (stream) {
            fputs("new", stream);
            fclose(stream);
        }
        return result;
    }

    const std::string folder = "/tmp/secure_open_test/";
};

}  // namespace

TEST_F(SecureOpening, ReadsOnlyWhatOthersCannotChange) {
    const std::string linked = make("linked");
    fs::create_hard_link(linked, folder + "second");
    fs::create_symlink(make("target"), folder + "symlink");
    ASSERT_EQ(mkfifo((folder + "fifo").c_str(), 0644), 0);

    const struct {
        std::string path;
        int strict, lenient;
    } cases[] = {
        {make("plain"), SECURE_OPEN_OK, SECURE_OPEN_OK},
        {make("system", 0644, 4), SECURE_OPEN_OK, SECURE_OPEN_OK},
        {make("foreign", 0644, 1000), SECURE_OPEN_NOT_ROOT_OWNED, SECURE_OPEN_OK},
        {make("writable", 0666), SECURE_OPEN_WRITABLE_BY_OTHERS, SECURE_OPEN_OK},
        {linked, SECURE_OPEN_HARD_LINKS, SECURE_OPEN_OK},
        {folder + "symlink", SECURE_OPEN_SYMBOLIC_LINK, SECURE_OPEN_OK},
        {folder, SECURE_OPEN_NOT_REGULAR, SECURE_OPEN_NOT_REGULAR},
        {folder + "fifo", SECURE_OPEN_NOT_REGULAR, SECURE_OPEN_NOT_REGULAR},
        {"/dev/null", SECURE_OPEN_NOT_REGULAR, SECURE_OPEN_NOT_REGULAR},
        {folder + "absent", SECURE_OPEN_MISSING, SECURE_OPEN_MISSING},
    };
    for (const auto& c : cases) EXPECT_EQ(read(c.path), Results(c.strict, c.lenient)) << c.path;

    const std::string secret = make("secret", 0600);
    ASSERT_EQ(seteuid(1000), 0);
    EXPECT_EQ(read(secret), Results(SECURE_OPEN_NO_PERMISSION, SECURE_OPEN_NO_PERMISSION));
    ASSERT_EQ(seteuid(0), 0);
}

TEST_F(SecureOpening, ReadsWhatIsReplacedMeanwhile) {
    const std::string path = make("file");
    const std::jthread replaces([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) fs::rename(make("next"), path);
    });
    for (int i = 0; i < 5000; ++i)
        ASSERT_EQ(read(path), Results(SECURE_OPEN_OK, SECURE_OPEN_OK)) << i;
}

TEST_F(SecureOpening, Writes) {
    const std::string path = make("file");
    EXPECT_EQ(write(path, WriteMode::create), SECURE_OPEN_EXISTS);
    EXPECT_EQ(write(path, WriteMode::append), SECURE_OPEN_OK);
    EXPECT_EQ(contentOf(path), "contentnew");
    EXPECT_EQ(write(path, WriteMode::replace), SECURE_OPEN_OK);
    EXPECT_EQ(contentOf(path), "new");

    const std::string shared = make("shared", 0666);
    EXPECT_EQ(write(shared, WriteMode::append), SECURE_OPEN_WRITABLE_BY_OTHERS);
    EXPECT_EQ(write(shared, WriteMode::append, FOpenForWriting), SECURE_OPEN_OK);
    EXPECT_EQ(contentOf(shared), "contentnew");

    ASSERT_EQ(mkfifo((folder + "fifo").c_str(), 0644), 0);
    EXPECT_EQ(write(folder + "fifo", WriteMode::append), SECURE_OPEN_NOT_REGULAR);
    EXPECT_EQ(write(folder, WriteMode::append), SECURE_OPEN_NOT_REGULAR);
}

TEST_F(SecureOpening, NeverWritesThroughALink) {
    const std::string target = folder + "target", link = folder + "link";
    fs::create_symlink(target, link);
    EXPECT_EQ(write(link, WriteMode::append), SECURE_OPEN_SYMBOLIC_LINK);
    EXPECT_EQ(write(link, WriteMode::create), SECURE_OPEN_EXISTS);
    EXPECT_EQ(write(link, WriteMode::replace), SECURE_OPEN_OK);
    EXPECT_TRUE(fs::is_regular_file(fs::symlink_status(link)));
    EXPECT_FALSE(fs::exists(target));
}

TEST_F(SecureOpening, EmptiesOnlyAcceptedFiles) {
    int result = -1;
    const std::string writable = make("writable", 0666), plain = make("plain");
    EXPECT_EQ(SecureOpen(writable.c_str(), O_WRONLY | O_TRUNC, 0, 0, &result), -1);
    EXPECT_EQ(result, SECURE_OPEN_WRITABLE_BY_OTHERS);
    EXPECT_EQ(contentOf(writable), "content");

    EXPECT_EQ(SecureOpen(plain.c_str(), O_RDONLY | O_TRUNC, 0, 0, &result), -1);
    EXPECT_EQ(result, SECURE_OPEN_INVALID);
    EXPECT_EQ(contentOf(plain), "content");

    close(SecureOpen(plain.c_str(), O_WRONLY | O_TRUNC, 0, 0, &result));
    EXPECT_EQ(result, SECURE_OPEN_OK);
    EXPECT_EQ(contentOf(plain), "");
}
