#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/foundation/exception.h"
#include "base/object/dbstore.h"

using namespace zorv;

TEST(StoreThreads, IteratorSeesAllThatStays) {
    DBStore store;
    store.open("/run/store_threads", DBStore::OpenMode::write);
    const auto key = [](int i) { return std::to_string(10000 + i); };
    for (int i = 0; i < 1000; i += 2) store.store(key(i), "stays");

    std::atomic<bool> stop = false;
    std::thread writer([&] {
        for (int i = 1; !stop; i = (i + 2) % 1000) {
            store.store(key(i), std::string(500, 'x'));
            store.remove(key((i + 100) % 1000));
        }
    });
    for (int walk = 0; walk < 20; ++walk) {
        std::string last;
        int staying = 0;
        for (DBIterator entry = store.iterator(); entry.isValid();) {
            EXPECT_LT(last, entry.key());
            last = entry.key();
            staying += entry.next() == "stays";
        }
        EXPECT_EQ(staying, 500);
    }
    stop = true;
    writer.join();
}

TEST(StoreThreads, StoresComeAndGoWhileAllAreFlushedAndClosed) {
    std::atomic<bool> stop = false;
    std::thread everything([&] {
        while (!stop) {
            DBStore::flushAll();
            DBStore::getDB("/run/store_threads0");
            DBStore::closeAll();
        }
    });
    std::vector<std::thread> users;
    for (int user = 0; user < 3; ++user) {
        users.emplace_back([user] {
            for (int i = 0; i < 30; ++i) {
                DBStore store;
                store.open("/run/store_threads" + std::to_string(user), DBStore::OpenMode::write);
                try {
                    store.store(std::to_string(i), "x");
                    EXPECT_EQ(store.fetch(std::to_string(i)), "x");
                } catch (const IOException& error) {
                    EXPECT_STREQ(error.what(),
                                 "database is closed.  Probably due to shutdown signal.");
                }
            }
        });
    }
    for (auto& user : users) user.join();
    stop = true;
    everything.join();
}
