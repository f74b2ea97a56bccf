#include "base/cache/zorv_cache.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sanitizer/lsan_interface.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <thread>

#include "base/cache/cached_object_helper.h"
#include "base/cache/no_cache_mode.h"
#include "base/dns/test_clock.h"
#include "base/foundation/properties.h"
#include "base/foundation/runqueue.h"
#include "safe/descriptor.h"

namespace zorv {
namespace {

using namespace std::chrono_literals;
using Index = std::map<std::string, Guid>;

const std::string CACHE_PATH = "/var/velmorix/test.cache";
const std::string INDEX_PATH = "/var/velmorix/testdn.idx";

class Helper final : public CachedObjectHelper {
public:
    Helper() : CachedObjectHelper("testdn") {}
    AttrList getAttributeList(std::string_view) const override { return getGenericAttrs(); }
};

Guid guidOf(int number) { return Guid::generateByName(Guid(), std::to_string(number)); }

SID sidOf(int rid) { return SID::fromMSString("S-1-5-21-1-2-3-" + std::to_string(rid)); }

// The same number is the same object; each version has another DN.
ADObject user(int number, int version = 0) {
    const ADObject object(VS("CN=User%d-%d,DC=x", number, version));
    object.setGuid(guidOf(number));
    object.setSID(sidOf(number).toMSString());
    object["description"] = std::string(500, 'x');
    return object;
}

class Cache : public testing::Test {
protected:
    Cache() {
        std::filesystem::create_directories(CACHE_DIRECTORY);
        EXPECT_EQ(mount("tmpfs", CACHE_DIRECTORY, "tmpfs", 0, "size=40m"), 0);
        open();
    }
    ~Cache() override {
        closeCacheFiles();
        umount2(CACHE_DIRECTORY, MNT_DETACH);
    }

    void open() {
        NoCacheMode::reset();
        claimCacheFiles();
        ZorvCache::repairIndexes();
    }

    void restart() {
        closeCacheFiles();
        open();
    }

    static Index indexEntries() {
        Index entries;
        GuidIndex& index = *GuidIndex::all().front();
        for (auto entry = index.first(); entry; entry = index.next(entry->key))
            entries[entry->key] = entry->guid;
        return entries;
    }

    // The index has exactly the keys of those users below `count` that the cache has. Returns how
    // many these are.
    size_t expectIndexAgrees(int count) {
        Index expected;
        for (int number = 0; number < count; ++number) {
            const ADObject object = m_cache.fetch(guidOf(number));
            if (object.isNull()) continue;
            expected[lower(object.dn())] = expected[lower(object.sid().toDN())] = object.guid();
        }
        EXPECT_EQ(indexEntries(), expected);
        return expected.size() / 2;
    }

    static void fillDisk() {
        std::ofstream ballast("/var/velmorix/ballast");
        while (ballast << std::string(4096, 'x') << std::flush) {
        }
    }

    ShiftedClock m_clock;
    Helper m_helper;
    ZorvCache m_cache{CACHE_PATH, &m_helper};
};

TEST_F(Cache, KeepsObjectsAndIndexesInStepThroughRandomChanges) {
    constexpr int USERS = 30;
    std::mt19937 random(1);
    std::map<int, std::string> model;
    for (int step = 0; step < 400; ++step) {
        const int number = random() % USERS;
        const ADObject object = user(number, random() % 3);
        if (random() % 4 == 0) {
            // Perhaps with another DN than the stored copy has.
            m_cache.flush(object);
            model.erase(number);
        } else {
            m_cache.store(object);
            model[number] = object.dn();
        }
        if (step % 100 == 99) restart();
        ASSERT_EQ(expectIndexAgrees(USERS), model.size()) << step;
    }
    for (const auto& [number, dn] : model) EXPECT_EQ(m_helper.indexOf(upper(dn)), guidOf(number));
}

TEST_F(Cache, LeavesAKeyToTheObjectThatHasTakenIt) {
    const ADObject former = user(1), successor = user(2), foreignPrincipal = user(3);
    successor["_dn"] = former.dn();
    successor["sIDHistory"] = sidOf(77).binary();
    foreignPrincipal.setSID(successor.sid().toMSString());
    foreignPrincipal["_objectCategory"] = "Foreign-Security-Principal";
    m_cache.store(ADObjectList{former, successor, foreignPrincipal});
    m_cache.flush(ADObjectList{former, foreignPrincipal});
    EXPECT_EQ(m_helper.indexOf(former.dn()), successor.guid());
    EXPECT_EQ(m_helper.indexOfSid(successor.sid()), successor.guid());
    EXPECT_EQ(m_helper.indexOfSid(sidOf(77)), successor.guid());

    former["sIDHistory"] = sidOf(77).binary();
    m_cache.store(ADObjectList{former, successor});
    former["_dn"] = "CN=Moved,DC=x";
    m_cache.storeUpdateAttrs(former, {"_dn"}, ZorvCache::Indexes::update);
    EXPECT_EQ(m_helper.indexOf("CN=Moved,DC=x"), former.guid());
    EXPECT_EQ(m_helper.indexOf(successor.dn()), successor.guid());
    EXPECT_EQ(m_helper.indexOfSid(sidOf(77)), successor.guid());

    m_cache.store(user(2));
    EXPECT_TRUE(m_helper.indexOfSid(sidOf(77)).isNull());
}

TEST_F(Cache, KeepsASecondIdentityUnderItsAlternateKey) {
    const ADObject second = user(1);
    second["_AltKey"] = guidOf(9).toRealMSString();
    m_cache.store(ADObjectList{user(1), second});
    EXPECT_EQ(m_cache.fetch(guidOf(9)).guid(), guidOf(1));
    m_cache.flush(second);
    EXPECT_TRUE(m_cache.fetch(guidOf(9)).isNull());
    EXPECT_EQ(expectIndexAgrees(10), 1u);
}

TEST_F(Cache, MergesNamedAttributesIntoTheCachedCopy) {
    const ADObject stored = user(1), other = user(1);
    stored["mail"] = "a@x";
    stored["title"] = "old";
    other["title"] = "new";
    other["description"] = "not named";
    m_cache.store(stored);
    m_cache.storeUpdateAttrs(other, {"mail", "title"}, ZorvCache::Indexes::keep);
    const ADObject merged = m_cache.fetch(guidOf(1));
    EXPECT_FALSE(merged.attributeExists("mail"));
    EXPECT_EQ(merged.getString("title"), "new");
    EXPECT_EQ(merged["description"], stored["description"]);
}

TEST_F(Cache, StoresNoChangeOfAnObjectThatItHasLost) {
    const ADObject newer = user(1), negative = user(2);
    newer["uSNChanged"] = 2;
    negative["_negativeResponse"] = true;
    m_cache.store(ADObjectList{newer, negative});
    for (const int number : {0, 1, 2}) {
        const ADObject changed = user(number);
        changed["uSNChanged"] = 1;
        changed["title"] = "late";
        m_cache.update(changed);
        if (number != 1) m_cache.storeUpdateAttrs(changed, {"title"}, ZorvCache::Indexes::update);
    }
    EXPECT_TRUE(m_cache.fetch(guidOf(0)).isNull());
    for (const int number : {1, 2})
        EXPECT_FALSE(m_cache.fetch(guidOf(number)).attributeExists("title")) << number;
}

TEST_F(Cache, SweepsOldObjects) {
    // The zone has no authorization store. A start without a controller must know that.
    const ADObject negative = user(1), noStore = user(3), noMap = user(4);
    for (const ADObject& missing : {negative, noStore, noMap}) missing["_negativeResponse"] = true;
    noStore["_AttrHash"] = static_cast<unsigned>(AttrListId::azContainer);
    noMap["_AttrHash"] = static_cast<unsigned>(AttrListId::container);
    m_cache.store(ADObjectList{user(0), negative, noStore, noMap});
    m_clock.advance(2h);
    m_cache.store(user(2));
    EXPECT_EQ(m_cache.flushOld(3600, ZorvCache::Sweep::all, [] { return true; }), 0);
    EXPECT_EQ(m_cache.flushOld(3600, ZorvCache::Sweep::negativeOnly), 1);
    // Any user may have tried the name of a map, so that isn't kept for ever.
    m_clock.setWall(wallSeconds() + 31 * 24 * 3600);
    m_cache.store(user(2));
    EXPECT_EQ(m_cache.flushOld(3600, ZorvCache::Sweep::negativeOnly), 1);
    EXPECT_EQ(m_cache.flushOld(3600, ZorvCache::Sweep::all), 2);
    // The version record is still there, or this would empty the cache.
    restart();
    EXPECT_EQ(expectIndexAgrees(3), 1u);
}

TEST_F(Cache, IsNotEmptiedDuringAnEnumerationUnlessForced) {
    ObjectHelper users;
    registerObjectHelper(AD_USER_CATEGORY, &users);
    users.beginIteration();
    m_cache.store(user(0));
    EXPECT_FALSE(m_cache.flush(ZorvCache::Force::no));
    EXPECT_EQ(expectIndexAgrees(1), 1u);
    EXPECT_TRUE(m_cache.flush(ZorvCache::Force::yes));
    EXPECT_EQ(expectIndexAgrees(1), 0u);
    registerObjectHelper(AD_USER_CATEGORY, nullptr);
}

TEST_F(Cache, LosesOnlyWhatIsDamaged) {
    const auto change = [](const Guid& key, const std::string& value) {
        DBStore store;
        store.open(CACHE_PATH, DBStore::OpenMode::write);
        store.store(key.bytes(), value);
    };
    const auto scribble = [](const std::string& path) {
        std::ofstream(path) << std::string(20000, '?');
    };
    const ADObject otherVersion;
    otherVersion["ZORV_DICTIONARY_CHECKSUM"] = 1;
    const struct {
        const char* name;
        std::function<void()> harm;
        size_t survivors;
    } cases[] = {
        {"damaged index", [&] { scribble(INDEX_PATH); }, 3},
        {"missing index", [&] { DBStore::removeFiles(INDEX_PATH); }, 3},
        {"damaged record", [&] { change(guidOf(1), std::string(50, '?')); }, 2},
        {"damaged cache", [&] { scribble(CACHE_PATH); }, 0},
        {"missing cache", [&] { DBStore::removeFiles(CACHE_PATH); }, 0},
        {"other version",
         [&] { change(Guid("ffff0000ffff0000ffff4a70cacbe440"), otherVersion.getSerialized()); },
         0},
        {"encrypted", [&] { change(Guid("ffff0000ffff0000ffff4a7ecacbe440"), "x"); }, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        m_cache.store(ADObjectList{user(0), user(1), user(2)});
        closeCacheFiles();
        c.harm();
        open();
        m_clock.advance(2min);
        EXPECT_EQ(expectIndexAgrees(3), c.survivors);
        m_cache.store(user(3));
        restart();
        EXPECT_EQ(expectIndexAgrees(4), c.survivors + 1);
        m_cache.flushGuid(guidOf(3));
    }
}

TEST_F(Cache, RemovesEachDamagedRecordWhenItIsChecked) {
    m_cache.store(ADObjectList{user(0), user(1)});
    closeCacheFiles();
    DBStore store;
    store.open(CACHE_PATH, DBStore::OpenMode::write);
    store.store(guidOf(1).bytes(), std::string(50, '?'));
    store.close();
    claimCacheFiles();
    m_cache.check();
    closeCacheFiles();
    store.open(CACHE_PATH, DBStore::OpenMode::read);
    EXPECT_TRUE(store.exists(guidOf(0).bytes()));
    EXPECT_FALSE(store.exists(guidOf(1).bytes()));
}

TEST_F(Cache, AgreesWithItsIndexesAfterAProcessWasKilledWhileStoring) {
    constexpr int USERS = 50;
    for (int round = 0; round < 15; ++round) {
        closeCacheFiles();
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        const Descriptor progress(ends[0]), report(ends[1]);
        const pid_t child = fork();
        if (child == 0) {
            open();
            for (int step = 0;; ++step) {
                m_cache.store(user(step % USERS, round * 100000 + step));
                if (step == USERS && write(report, "x", 1) != 1) _exit(1);
            }
        }
        char signal;
        ASSERT_EQ(read(progress, &signal, 1), 1);
        std::this_thread::sleep_for(round * 170us);
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        open();
        ASSERT_EQ(expectIndexAgrees(USERS), size_t{USERS}) << round;
    }
}

TEST_F(Cache, WorksOnAFullDiskAndCatchesUpWhenThereIsRoom) {
    for (int number = 0; number < 100; ++number) m_cache.store(user(number));
    m_cache.sync();
    fillDisk();
    for (int number = 50; number < 3000; ++number) m_cache.store(user(number, 1));
    m_cache.flushGuid(guidOf(0));
    EXPECT_EQ(expectIndexAgrees(3000), 2999u);

    std::filesystem::remove("/var/velmorix/ballast");
    m_clock.advance(1min);
    m_cache.store(user(3000));
    restart();
    EXPECT_EQ(expectIndexAgrees(3001), 3000u);
}

TEST_F(Cache, CatchesUpAfterAFullDiskWithoutAFurtherChange) {
    const auto queue = getTimeQueue("bg-MAIN", true);
    const auto waitAMinute = [&] {
        m_clock.advance(1min);
        queue->runQueue(Deadline::after(0s));
    };
    m_cache.store(user(0));
    m_cache.sync();
    fillDisk();
    m_clock.advance(24h);
    for (int number = 1; number < 3000; ++number) m_cache.store(user(number));
    waitAMinute();
    const auto sizeOnFullDisk = std::filesystem::file_size(CACHE_PATH);

    std::filesystem::remove("/var/velmorix/ballast");
    waitAMinute();
    EXPECT_GT(std::filesystem::file_size(CACHE_PATH), sizeOnFullDisk);
    EXPECT_TRUE(queue->isEmpty());
}

TEST_F(Cache, KeepsWhatItHadWhenRestartedOnAFullDisk) {
    for (int number = 0; number < 100; ++number) m_cache.store(user(number));
    m_cache.sync();
    fillDisk();
    for (int number = 50; number < 3000; ++number) m_cache.store(user(number, 1));
#ifdef __SANITIZE_ADDRESS__
    // Berkeley DB loses one small block when it finds no room to start its recovery.
    const __lsan::ScopedDisabler libraryLeak;
#endif
    restart();
    EXPECT_GE(expectIndexAgrees(3000), 100u);
}

TEST_F(Cache, BelongsToOneProcess) {
    m_cache.store(user(0));
    closeCacheFiles();
    const std::string lockFile = std::string(CACHE_DIRECTORY) + "/cache.lock";
    EXPECT_EQ(std::filesystem::status(lockFile).permissions(), std::filesystem::perms(0600));
    {
        // Every user can open the directory.
        const Descriptor anybody(::open(CACHE_DIRECTORY, O_RDONLY));
        ASSERT_EQ(flock(anybody, LOCK_EX), 0);
        open();
        EXPECT_EQ(expectIndexAgrees(1), 1u);
        closeCacheFiles();
    }
    {
        const Descriptor otherProcess(::open(lockFile.c_str(), O_RDWR));
        ASSERT_EQ(flock(otherProcess, LOCK_EX), 0);
        open();
        EXPECT_TRUE(NoCacheMode::isSet());
        EXPECT_TRUE(m_cache.fetch(guidOf(0)).isNull());
        m_cache.store(user(1));
        m_cache.flush(ZorvCache::Force::yes);
    }
    m_clock.advance(2min);
    EXPECT_EQ(expectIndexAgrees(2), 1u);
}

TEST_F(Cache, IsLeftAloneWhileAnotherProgramHasItsFileOpen) {
    m_cache.store(user(0));
    closeCacheFiles();
    DBStore dumper;
    dumper.open(CACHE_PATH, DBStore::OpenMode::read);
    open();
    EXPECT_TRUE(m_cache.fetch(guidOf(0)).isNull());
    EXPECT_TRUE(NoCacheMode::isSet());
    dumper.close();
    m_clock.advance(2min);
    EXPECT_EQ(expectIndexAgrees(1), 1u);
}

TEST_F(Cache, StaysOffWhenTheConfigurationSaysSo) {
    Props().setProperty("quorad.cache.disable", "Yes");
    NoCacheMode::reset();
    NoCacheMode::set();
    m_clock.advance(1h);
    m_cache.store(user(0));
    Props().deleteProperty("quorad.cache.disable");
    NoCacheMode::reset();
    EXPECT_EQ(expectIndexAgrees(1), 0u);
}

TEST_F(Cache, NeverLosesAKeyWhileOtherThreadsReplaceItsObject) {
    constexpr int USERS = 10;
    for (int number = 0; number < USERS; ++number) m_cache.store(user(number));
    {
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 4; ++thread)
            threads.emplace_back([&, thread] {
                for (int step = 0; step < 300; ++step) {
                    m_cache.store(user(step % USERS, step + thread));
                    const SID sid = sidOf((step + thread) % USERS);
                    ASSERT_FALSE(m_cache.fetch(m_helper.indexOfSid(sid)).isNull());
                    if (step % 100 == thread) m_cache.flushOld(3600, ZorvCache::Sweep::all);
                    if (step % 150 == thread) m_cache.sync();
                }
            });
    }
    EXPECT_EQ(expectIndexAgrees(USERS), size_t{USERS});
}

}  // namespace
}  // namespace zorv
