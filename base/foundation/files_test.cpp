#include "base/foundation/files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>

#include "base/foundation/exception.h"

using namespace zorv;
namespace fs = std::filesystem;

namespace {

class Files : public testing::Test {
protected:
    Files() { fs::create_directory(folder); }
    ~Files() override { fs::remove_all(folder); }

    static mode_t modeOf(const std::string& path) {
        struct stat status {};
        stat(path.c_str(), &status);
        return status.st_mode & 07777;
    }

    const std::string folder = "/tmp/files_test/";
    const std::string path = folder + "file";
};

}  // namespace

TEST_F(Files, AreReadAndWrittenWhole) {
    const std::string content("a\0b\n", 4);
    writeFile(path, content);
    EXPECT_EQ(readFile(path), content);
    EXPECT_EQ(readSecureFile(path), content);
    EXPECT_EQ(modeOf(path), 0644u);

    writeFile(path, "", 0600);
    writeFile(path, "new");
    EXPECT_EQ(readFile(path), "new");
    EXPECT_EQ(modeOf(path), 0600u);
}

TEST_F(Files, SayWhyNot) {
    EXPECT_THROW(readFile(path), SystemException);
    EXPECT_THROW(writeFile(folder + "absent/file", ""), SystemException);
    EXPECT_THROW(renameFile(path, path + "2"), SystemException);

    writeFile(path, "", 0666);
    try {
        readSecureFile(path);
        FAIL();
    } catch (const FileSecurityException& exception) {
        EXPECT_STREQ(exception.what(), (path + " is world writable.").c_str());
    }
}

TEST_F(Files, AreWrittenBehindTheirLinks) {
    writeFile(path, "old");
    fs::create_symlink("file", folder + "one");
    fs::create_symlink(folder + "one", folder + "two");
    writeFile(folder + "two", "new");
    EXPECT_TRUE(fs::is_symlink(folder + "two"));
    EXPECT_EQ(readFile(path), "new");

    EXPECT_EQ(GetSymLinkPath(folder + "two"), path);
    EXPECT_EQ(GetSymLinkPath(path), path);
    fs::create_symlink("circle", folder + "circle");
    for (const char* bad : {"circle", "absent"})
        EXPECT_EQ(GetSymLinkPath(folder + bad), std::nullopt);
}

TEST_F(Files, VanishWithTheirHolder) {
    writeFile(path, "");
    {
        AutoFileDelete holder(path);
        holder.keep();
    }
    EXPECT_TRUE(fs::exists(path));
    { const AutoFileDelete holder(path); }
    EXPECT_FALSE(fs::exists(path));
}

TEST_F(Files, AreCopiedWithTheirModeAndNeverThroughALink) {
    const fs::path from = fs::path(folder) / "from", to = fs::path(folder) / "to";
    fs::create_directories(from / "folder.conf");
    fs::create_directory(to);
    writeFile(from / "a.conf", "new", 0640);
    writeFile(from / "b.txt", "other");
    writeFile(to / "precious", "old");
    fs::create_symlink("precious", to / "a.conf");

    CopyFiles(from, to, "\\.conf");
    EXPECT_EQ(readFile(to / "a.conf"), "new");
    EXPECT_EQ(modeOf(to / "a.conf"), 0640u);
    EXPECT_EQ(readFile(to / "precious"), "old");
    EXPECT_EQ(std::distance(fs::directory_iterator(to), {}), 2);

    EXPECT_THROW(copyFile(from / "absent", to / "precious"), IOException);
    EXPECT_THROW(copyFile(from / "a.conf", to / "absent/a.conf"), SystemException);
    EXPECT_THROW(CopyFiles(from, to, "("), BadDataException);
    EXPECT_THROW(CopyFiles(from / "absent", to, "."), NotFoundException);
}

TEST_F(Files, TellTheFreeSpace) {
    EXPECT_GT(GetFreeSpaceSize(folder), 0u);
    EXPECT_LE(GetFreeSpaceSize(folder), fs::space(folder).capacity / 1024);
    EXPECT_EQ(GetFreeSpaceSize("/absent"), std::nullopt);
}

TEST(FileNames, AreEscaped) {
    EXPECT_EQ(escapeFileName("a b/%\t\x7f\xc3"), "a b%2F%25%09%7F%C3");
    EXPECT_EQ(unescapeFileName("a b%2f%25%09%7F%C3%00"), "a b/%\t\x7f\xc3");
    for (const char* bad : {"a%", "a%2", "%zz"})
        EXPECT_THROW(unescapeFileName(bad), BadDataException) << bad;
}

TEST_F(Files, TellModeAndSizeBehindALink) {
    writeFile(path, "four", 02640);
    fs::create_symlink(path, folder + "link");
    EXPECT_EQ(getFileMode(folder + "link"), 0640u);
    EXPECT_EQ(getFileSize(folder + "link"), 4u);
    EXPECT_THROW(getFileSize(folder + "missing"), SystemException);
}

TEST(FileNames, AreTakenApartAtSlashes) {
    const struct {
        std::string_view path, last, asDirectory;
    } cases[] = {
        {"", ".", ""},
        {"//", "/", "//"},
        {"a", "a", "a/"},
        {"a/b", "b", "a/b/"},
        {"/usr/lib/", "lib", "/usr/lib/"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(baseName(c.path), c.last) << c.path;
        EXPECT_EQ(addTrailingSlash(c.path), c.asDirectory) << c.path;
    }
}
