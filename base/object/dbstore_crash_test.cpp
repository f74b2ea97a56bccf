// What is left of a store after its writer was killed, or after the power went.
#include <db.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>

#include "base/foundation/files.h"
#include "base/object/dbstore.h"

using namespace zorv;
namespace fs = std::filesystem;

namespace {

// Sanitizers make all this ten times slower and can't look into the database library anyway.
#ifdef VELMORA_SANITIZED
constexpr int ACCIDENTS = 10;
#else
constexpr int ACCIDENTS = 100;
#endif

using Content = std::map<std::string, std::string>;

// An endless sequence of changes that is the same in every process: `number` alone decides.
struct Change {
    std::string key;
    // Empty to remove the key.
    std::string value;

    explicit Change(size_t number) {
        std::mt19937 random(number);
        key = std::to_string(random() % 300);
        if (random() % 8 != 0) value = std::to_string(number) + std::string(random() % 2000, 'x');
    }

    void makeIn(DBStore& store, DBStore::Durability durability) const {
        if (value.empty())
            store.remove(key, durability);
        else
            store.store(key, value, durability);
    }
    void makeIn(Content& content) const {
        if (value.empty())
            content.erase(key);
        else
            content[key] = value;
    }
};

Content contentOf(const DBStore& store) {
    Content content;
    for (DBIterator entry = store.iterator(); entry.isValid();) {
        const std::string key = entry.key();
        content[key] = entry.next();
    }
    return content;
}

}  // namespace

TEST(KilledWriter, LosesNothingThatWasStored) {
    struct Shared {
        std::atomic<size_t> done = 0;
        std::atomic<bool> lost = false;
    };
    auto& shared = *new (mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE,
                              MAP_SHARED | MAP_ANONYMOUS, -1, 0)) Shared;
    std::mt19937 random(1);
    Content expected;
    size_t known = 0;
    for (int killed = 0; killed < ACCIDENTS; ++killed) {
        const pid_t writer = fork();
        if (writer == 0) {
            DBStore store;
            store.open("/run/killed_writer", DBStore::OpenMode::write);
            const Content found = contentOf(store);
            if (found != expected) {
                // The change that was under way when the signal came may have been made.
                Change(known).makeIn(expected);
                shared.lost = found != expected;
            }
            for (size_t& number = known;; shared.done = ++number) {
                Change(number).makeIn(store, DBStore::Durability::process);
                if (number % 200 == 0) store.sync();
            }
        }
        // Some die while they open the store, most while they write.
        if (random() % 8 != 0)
            while (shared.done == known && !shared.lost) usleep(100);
        usleep(random() % 4000);
        kill(writer, SIGKILL);
        ASSERT_EQ(waitpid(writer, nullptr, 0), writer);
        ASSERT_FALSE(shared.lost) << "change " << known;
        for (; known < shared.done; ++known) Change(known).makeIn(expected);
    }
}

namespace {

// Watches what the database library writes below a folder, and knows what a power cut can leave of
// it: what was synced for certain, of everything newer any part.
class Disk final {
public:
    explicit Disk(std::string folder) : m_folder(std::move(folder)) {
        s_disk = this;
        db_env_set_func_fsync([](int file) { return s_disk->synced(file); });
        db_env_set_func_rename([](const char* from, const char* to) {
            s_disk->m_synced[fs::weakly_canonical(to)] =
                std::exchange(s_disk->m_synced[fs::weakly_canonical(from)], {});
            return rename(from, to);
        });
        db_env_set_func_pwrite([](int file, const void* data, size_t size, off_t offset) {
            s_disk->writes();
            return pwrite(file, data, size, offset);
        });
    }
    ~Disk() {
        db_env_set_func_fsync(fsync);
        db_env_set_func_rename(rename);
        db_env_set_func_pwrite(pwrite);
    }

    // The power will go right before one of the coming writes.
    void cutPowerSoon() { m_writesLeft = 1 + m_random() % 50; }
    // Puts what is left then into another folder.
    bool restoreTo(const std::string& folder) {
        if (m_left.empty()) return false;
        fs::remove_all(folder);
        for (const auto& [path, content] : std::exchange(m_left, {})) {
            fs::create_directories(fs::path(folder + path).parent_path());
            std::ofstream(folder + path, std::ios::binary) << content;
        }
        return true;
    }

private:
    int synced(int file) {
        const fs::path path = fs::read_symlink("/proc/self/fd/" + std::to_string(file));
        m_synced[path] = readFile(path);
        return 0;
    }

    void writes() {
        if (m_writesLeft == 0 || --m_writesLeft > 0) return;
        for (const auto& entry : fs::recursive_directory_iterator(m_folder))
            if (entry.is_regular_file())
                m_left[entry.path().string().substr(m_folder.size())] =
                    mixed(m_synced[entry.path()], readFile(entry.path()));
    }

    std::string mixed(std::string content, const std::string& newer) {
        constexpr size_t BLOCK = 4096;
        for (size_t at = 0; at < newer.size(); at += BLOCK) {
            if (m_random() % 2 == 0) continue;
            if (content.size() < at + BLOCK) content.resize(std::min(at + BLOCK, newer.size()));
            content.replace(at, BLOCK, newer, at, BLOCK);
        }
        return content;
    }

    static inline Disk* s_disk;
    const std::string m_folder;
    std::map<std::string, std::string> m_synced;
    std::map<std::string, std::string> m_left;
    size_t m_writesLeft = 0;
    std::mt19937 m_random{1};
};

}  // namespace

TEST(PowerCut, LosesNothingThatWasStoredForIt) {
    const std::string folder = "/run/power_cut", leftFolder = "/run/power_cut_left";
    fs::create_directory(folder);
    Disk disk(folder);
    DBStore store;
    store.open(folder + "/store", DBStore::OpenMode::write);
    Content certain;
    size_t certainChanges = 0;
    int cuts = 0;
    for (size_t number = 0; cuts < ACCIDENTS; ++number) {
        const bool durable = number % 10 == 9;
        if (number % 20 == 0) disk.cutPowerSoon();
        Change(number).makeIn(store,
                              durable ? DBStore::Durability::power : DBStore::Durability::process);
        if (number % 300 == 299) store.sync();

        if (disk.restoreTo(leftFolder)) {
            // Of the changes behind the certain ones any number may be there, but no later one
            // without those before it.
            DBStore left;
            left.open(leftFolder + "/store", DBStore::OpenMode::write);
            const Content found = contentOf(left);
            Content expected = certain;
            for (size_t i = certainChanges; i <= number && found != expected; ++i)
                Change(i).makeIn(expected);
            ASSERT_TRUE(found == expected) << "change " << number;
            ++cuts;
        }
        if (durable)
            for (; certainChanges <= number; ++certainChanges)
                Change(certainChanges).makeIn(certain);
    }
}
