/*
 * Tests stores on real files, including damage, full disks, a lack of descriptors and a second
 * process. The fixture opens a new store in a fixed folder for each test and deletes the folder
 * afterwards, so two runs at the same time would disturb each other. Tests of a full disk close
 * that store, mount a small tmpfs over the folder and open the store again inside it, which takes
 * the right to mount. They must close the store again before they unmount.
 */
#include "base/object/dbstore.h"

#include <db.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "base/foundation/exception.h"

using namespace zorv;
using testing::ElementsAre;
using testing::HasSubstr;
namespace fs = std::filesystem;

// The library itself loses a little memory when a file can't be opened.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
    // LeakSanitizer finds this function by its name, which is why it must be visible outside the
    // program, and ignores leaks that match the pattern.
    return "leak:libdb-5.3";
}

namespace {

using Mode = DBStore::OpenMode;

class Store : public testing::Test {
protected:
    Store() {
        fs::create_directory(folder);
        store.open(path, Mode::write);
    }
    ~Store() override {
        // The member `store` is destroyed only after this body, so without this call it would
        // still be open while its files are deleted.
        DBStore::closeAll();
        fs::remove_all(folder);
    }

    std::vector<std::string> keys() const {
        std::vector<std::string> keys;
        for (auto key = store.firstKey(); key; key = store.nextKey(*key)) keys.push_back(*key);
        return keys;
    }

    // Writes blocks until one fails. It appends, so that another call takes up space that was
    // freed in between. Call it only with a small file system mounted on the folder, or it fills
    // the one that holds /run.
    void fillDisk() const {
        std::ofstream other(folder + "/other", std::ios::app);
        while (other << std::string(4096, 'x') << std::flush) {
        }
    }

    void fill(int entries) {
        for (int i = 0; i < entries; ++i) store.store(std::to_string(i), value);
    }
    // Also checks each value, so it suits only stores whose entries all hold `value`.
    int countEntries() const {
        int entries = 0;
        for (DBIterator entry = store.iterator(); entry.isValid(); ++entries)
            EXPECT_EQ(entry.next(), value);
        return entries;
    }

    // `path` is built from `folder`, and both must exist before the constructor opens the store,
    // so the order of these members matters.
    const std::string folder = "/run/dbstore_test";
    const std::string path = folder + "/store";
    const std::string value = std::string(1000, 'x');
    DBStore store;
};

// Returns the message of the exception, or "none" when nothing was thrown. An exception of another
// class passes through and fails the test.
template <class Exception>
std::string errorOf(const std::function<void()>& call) {
    try {
        call();
    } catch (const Exception& error) {
        return error.what();
    }
    return "none";
}

}  // namespace

TEST_F(Store, KeepsBytes) {
    // The length is given because the string begins with a zero byte, which would otherwise end
    // it.
    const std::string bytes("\0\xff\n", 3);
    store.store(bytes, "a");
    store.store("", "b");
    store.store("large", std::string(1 << 20, 'x'));
    store.store("empty", "");
    store.close();
    store.open(path, Mode::read);
    EXPECT_EQ(store.fetch(bytes), "a");
    EXPECT_EQ(store.fetch(""), "b");
    EXPECT_EQ(store.fetch("large"), std::string(1 << 20, 'x'));
    // An empty value must stay distinct from a missing key, which gives `nullopt`.
    EXPECT_EQ(store.fetch("empty"), "");
    EXPECT_EQ(store.fetch("none"), std::nullopt);
    EXPECT_TRUE(store.exists("empty"));
    EXPECT_FALSE(store.exists("none"));
    EXPECT_THROW(store.store("a", "b"), IOException);
}

TEST_F(Store, ReplacesOnlyWhenAsked) {
    store.store("key", "old");
    EXPECT_EQ(errorOf<AlreadyException>([&] {
                  store.store("key", "new", DBStore::Durability::process,
                              DBStore::Existing::refuse);
              }),
              "duplicated key");
    EXPECT_EQ(store.fetch("key"), "old");
    store.store("key", "new");
    EXPECT_EQ(store.fetch("key"), "new");
    store.remove("key");
    store.remove("key");
    EXPECT_FALSE(store.exists("key"));
}

TEST_F(Store, WalksInTheOrderOfBytes) {
    EXPECT_THAT(keys(), ElementsAre());
    for (const char* key : {"b", "\xff", "", "ab", "a", "B"}) store.store(key, key);
    // Bytes compare as unsigned numbers: "B" (0x42) comes before "a" (0x61), and "\xff" comes
    // last. The empty key is an entry like the others, so walking on from it must not start over
    // at the first entry.
    EXPECT_THAT(keys(), ElementsAre("", "B", "a", "ab", "b", "\xff"));
    EXPECT_EQ(store.nextKey("aa"), "ab");
    std::vector<std::string> values;
    for (DBIterator entry = store.iterator(); entry.isValid();) {
        const std::string key = entry.key();
        values.push_back(entry.next());
        EXPECT_EQ(values.back(), key);
    }
    EXPECT_EQ(values, keys());
}

TEST_F(Store, IteratorSurvivesChanges) {
    for (const char* key : {"a", "b", "c", "d", "e"}) store.store(key, key);
    DBIterator entry = store.iterator();
    DBIterator other = store.iterator();
    store.remove("a");
    EXPECT_EQ(entry.next(), "a") << "it was there";
    EXPECT_EQ(entry.key(), "b");
    store.remove("b");
    store.remove("c");
    // `entry` has already loaded "b", so it still returns that. It then looks for what follows "b"
    // and finds the new "bb", and after that "d", since "c" is gone.
    store.store("bb", "bb");
    EXPECT_EQ(entry.next(), "b");
    EXPECT_EQ(entry.next(), "bb");
    EXPECT_EQ(other.next(), "a");
    EXPECT_EQ(entry.next(), "d");
    EXPECT_EQ(entry.next(), "e");
    EXPECT_FALSE(entry.isValid());
    EXPECT_EQ(errorOf<IOException>([&] { entry.key(); }), "No Key");
    EXPECT_EQ(errorOf<IOException>([&] { entry.next(); }), "No Item");

    store.close();
    // `other` still holds an entry, but moving on needs the store to be open.
    EXPECT_THROW(other.next(), IOException);
}

TEST_F(Store, ClosedStoreRefusesWork) {
    const DBStore same = store;
    DBStore second;
    second.open(path + "2", Mode::write);
    EXPECT_TRUE(DBStore::getDB(path));
    // Paths are compared as text, so a trailing slash makes another path.
    EXPECT_FALSE(DBStore::getDB(path + "/"));
    DBStore::closeAll();
    EXPECT_FALSE(DBStore::getDB(path));
    for (const DBStore& closed : {same, second})
        EXPECT_EQ(errorOf<IOException>([&] { closed.fetch("a"); }),
                  "database is closed.  Probably due to shutdown signal.");
    store.close();

    // A closed store still knows its path. The second call finds nothing left to remove.
    EXPECT_EQ(store.unlinkFile(), 0);
    EXPECT_EQ(store.unlinkFile(), -1);
    EXPECT_EQ(errno, ENOENT);
    EXPECT_FALSE(fs::exists(path + ".log"));
}

TEST_F(Store, IsRemovedWithItsLogButNotWhileInUse) {
    store.store("ann", "her password's hash");
    EXPECT_THROW(DBStore::removeFiles(path), IOException);
    EXPECT_EQ(store.fetch("ann"), "her password's hash");
    store.close();

    // Replaces the file with junk of 8192 bytes. Opening fails, yet `unlinkFile` must be able to
    // clear away the file and its log.
    std::ofstream(path) << std::string(8192, 'x');
    DBStore damaged;
    EXPECT_THROW(damaged.open(path, Mode::write), BadDataException);
    EXPECT_EQ(damaged.unlinkFile(), 0);
    EXPECT_FALSE(fs::exists(path) || fs::exists(path + ".log"));

    store.open(path, Mode::write);
    store.close();
    fs::remove(path);
    // The result is about the file alone, which was gone already; the leftover log must be removed
    // all the same.
    EXPECT_FALSE(DBStore::removeFiles(path));
    EXPECT_FALSE(fs::exists(path + ".log"));
}

TEST_F(Store, OpensAsAsked) {
    store.store("key", "value");
    store.close();
    DBStore other;
    // The file was created with the default permissions 0600, so truncating must also apply the
    // new ones.
    other.open(path, Mode::truncate, 0640);
    EXPECT_FALSE(other.exists("key"));
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0640u);

    DBStore missing;
    EXPECT_EQ(errorOf<IOException>([&] { missing.open("/run/none", Mode::read); }),
              "dbopen(/run/none, 0): No such file or directory");
    EXPECT_EQ(errorOf<IOException>([&] { missing.open("/run/none/none", Mode::write); }),
              "dbopen(/run/none/none, 42): No such file or directory");
    // A failed attempt to open must not leave a log directory behind.
    EXPECT_FALSE(fs::exists("/run/none.log"));
}

// A file that somebody deleted must not come back from its log.
TEST_F(Store, MissingFileIsANewStore) {
    store.store("key", "value");
    store.close();
    fs::remove(path);
    store.open(path, Mode::write);
    EXPECT_FALSE(store.firstKey());
}

TEST_F(Store, BelongsToOneProcess) {
    const pid_t other = fork();
    // The child reports through its exit status and leaves with `_exit`, so that it neither runs
    // the remaining tests nor deletes the parent's folder. Truncating is the harshest mode to try:
    // it has to be refused before it empties the file.
    if (other == 0) {
        DBStore same;
        const std::string error = errorOf<IOException>([&] { same.open(path, Mode::truncate); });
        _exit(error == "dbopen(" + path + ", 242): in use by another process" ? 0 : 1);
    }
    int status;
    ASSERT_EQ(waitpid(other, &status, 0), other);
    EXPECT_EQ(status, 0);
}

// Programs that are being started have all descriptors for a moment.
TEST_F(Store, OpensAgainWhileAChildStarts) {
    const pid_t child = fork();
    if (child == 0) {
        // The child inherits the descriptor of the locked log directory and keeps it until it is
        // killed. Closing the parent's copy alone would therefore not release the lock.
        pause();
        _exit(0);
    }
    store.close();
    EXPECT_NO_THROW(store.open(path, Mode::write));
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
}

TEST_F(Store, DamageIsNeverTakenForEmptiness) {
    fill(2000);
    store.close();
    const std::string log = (*fs::directory_iterator(path + ".log")).path();
    const auto overwrite = [](const std::string& file, off_t offset, size_t size) {
        // Opening for reading and writing keeps the rest of the file, where a plain output stream
        // would empty it.
        std::fstream(file, std::ios::in | std::ios::out | std::ios::binary).seekp(offset)
            << std::string(size, 'X');
    };
    // With pages of 4096 bytes, 10000 lies inside the third page, 40960 is the end of the tenth,
    // and 50000 lies inside the thirteenth.
    const struct {
        const char* what;
        std::function<void()> damage;
    } cases[] = {
        {"other file", [&] { std::ofstream(path) << "hello\n"; }},
        {"emptied", [&] { fs::resize_file(path, 0); }},
        {"cut in a page", [&] { fs::resize_file(path, 10000); }},
        {"cut between pages", [&] { fs::resize_file(path, 40960); }},
        {"first page", [&] { overwrite(path, 0, 4096); }},
        {"one byte of another page", [&] { overwrite(path, 50000, 1); }},
        {"log removed", [&] { fs::remove_all(path + ".log"); }},
        {"log emptied", [&] { fs::resize_file(log, 0); }},
        {"log overwritten", [&] { overwrite(log, 0, fs::file_size(log)); }},
    };
    fs::copy(folder, folder + ".good", fs::copy_options::recursive);
    for (const auto& c : cases) {
        fs::remove_all(folder);
        fs::copy(folder + ".good", folder, fs::copy_options::recursive);
        c.damage();
        // Some damage shows when the store is opened and some only when the damaged page is read,
        // so either step may throw.
        EXPECT_THROW((store.open(path, Mode::write), countEntries()), BadDataException) << c.what;
        // The store is open here if only the reading failed, and `open` does nothing on an open
        // store. Without this call the next line would not truncate.
        store.close();
        store.open(path, Mode::truncate);
        EXPECT_EQ(countEntries(), 0);
        store.close();
    }
    fs::remove_all(folder + ".good");
}

// Other entries stay readable, so that a caller can save what is worth it.
TEST_F(Store, OneDamagedPageLeavesTheOthers) {
    fill(2000);
    store.close();
    std::fstream(path, std::ios::in | std::ios::out | std::ios::binary).seekp(50000) << 'X';
    store.open(path, Mode::write);
    int lost = 0;
    for (int i = 0; i < 2000; ++i) {
        try {
            // Fetches by key, as an iterator could not get past the damaged page.
            EXPECT_EQ(store.fetch(std::to_string(i)), value);
        } catch (const BadDataException&) {
            ++lost;
        }
    }
    EXPECT_GT(lost, 0);
    // A value has 1000 bytes, so a page of 4096 holds four entries at most. A larger loss would
    // mean that the damage spreads beyond its page.
    EXPECT_LT(lost, 10);
}

TEST_F(Store, FullDiskFailsOneCallAndLosesNothing) {
    store.close();
    ASSERT_EQ(mount("tmpfs", folder.c_str(), "tmpfs", 0, "size=16m"), 0);
    // Takes 8 of the 16 MiB, which leaves the rest to the store and its log. Deleting this file
    // later makes the space available again.
    std::ofstream(folder + "/other") << std::string(8 << 20, 'x');
    store.open(path, Mode::write);
    int stored = 0;
    EXPECT_EQ(errorOf<IOException>([&] {
                  for (;; ++stored) store.store(std::to_string(stored), value);
              }),
              "store: No space left on device");
    EXPECT_GT(stored, 1000);
    // The call that failed must leave no part of its entry, and no earlier entry may be missing.
    EXPECT_EQ(countEntries(), stored);
    store.close();
    fillDisk();
    // With no space left, the store is read from a copy in memory, and changes are refused.
    store.open(path, Mode::write);
    EXPECT_EQ(countEntries(), stored);
    EXPECT_THROW(store.store("more", value), IOException);
    EXPECT_TRUE(store.exists("0"));

    fs::remove(folder + "/other");
    EXPECT_EQ(countEntries(), stored);
    // Changes must work again once there is space, without the caller reopening the store.
    store.store("more", value);
    store.close();
    EXPECT_EQ(umount(folder.c_str()), 0);
}

TEST_F(Store, IsReadWhenOthersHaveFilledTheDisk) {
    // More than the cache holds, so that reading has to write changed pages out.
    constexpr int ENTRIES = 24'000, UNSYNCED = 2000;
    const std::string large(1000, 'v');
    store.close();
    ASSERT_EQ(mount("tmpfs", folder.c_str(), "tmpfs", 0, "size=128m"), 0);
    store.open(path, Mode::write);
    for (int i = 0; i < ENTRIES; ++i) {
        // The last 2000 entries come after this checkpoint, so that reopening on the full disk has
        // changes to take from the log.
        if (i == ENTRIES - UNSYNCED) store.sync();
        store.store(std::to_string(i), large);
    }
    fillDisk();
    for (const Mode mode : {Mode::read, Mode::write, Mode::read}) {
        for (int i = 0; i < ENTRIES; ++i) ASSERT_EQ(store.fetch(std::to_string(i)), large);
        store.close();
        // Closing may have freed space, which is filled again so that the next opening also meets
        // a full disk. The first round reads the store as it was written, the second reads it in
        // `Mode::read` and the third in `Mode::write`.
        fillDisk();
        store.open(path, mode);
    }
    store.close();
    EXPECT_EQ(umount(folder.c_str()), 0);
}

TEST_F(Store, KeepsItsLogShortWhileEntriesAreRemoved) {
    constexpr int ENTRIES = 10'000;
    for (int i = 0; i < ENTRIES; ++i) store.store(std::to_string(i), std::string(2000, 'v'));
    for (int i = 0; i < ENTRIES; ++i) store.remove(std::to_string(i));
    uintmax_t size = 0;
    for (const auto& file : fs::directory_iterator(path + ".log")) size += file.file_size();
    // The values alone come to 20 MB, so the log stays below 12 MiB only if checkpoints cut it on
    // the way. Removals announce a size of 0 but fill the log too, which is why its real growth
    // has to count.
    EXPECT_LT(size, 12u << 20);
}

TEST_F(Store, WorksAgainAfterTooManyOpenFiles) {
    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    // Descriptors that are open already keep working, but a new one would need a number below 3,
    // and those normally belong to the standard streams.
    const rlimit few{3, before.rlim_max};
    // The library waits twelve seconds for others to close files.
    db_env_set_func_yield([](u_long, u_long) { return 0; });
    int stored = 0;
    setrlimit(RLIMIT_NOFILE, &few);
    const std::string error = errorOf<IOException>([&] {
        for (; stored < 5000; ++stored) store.store(std::to_string(stored), value);
    });
    // The failure must come out as an exception, not as a missing key.
    EXPECT_THROW(store.fetch("0"), IOException);
    setrlimit(RLIMIT_NOFILE, &before);
    EXPECT_EQ(error, "store: Too many open files");
    // The same handle must recover by itself once descriptors are available. `stored` counts only
    // the calls that returned, so the failed one must not have left an entry.
    EXPECT_EQ(countEntries(), stored);
    store.store("more", value);
}
