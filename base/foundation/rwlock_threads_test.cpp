#include "base/foundation/rwlock.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

TEST(ReaderWriterLock, WriterWaitsForReadersAndNewReadersForTheWriter) {
    ReaderWriterLock lock;
    std::atomic<int> step{0};
    lock.readLock();
    std::thread writer([&] {
        lock.writeLock();
        EXPECT_EQ(step, 1);
        step = 2;
        lock.writeUnlock();
    });
    std::this_thread::sleep_for(200ms);
    std::thread reader([&] {
        const ReaderLock read(lock);
        EXPECT_EQ(step, 2) << "a new reader overtook the waiting writer";
    });
    std::this_thread::sleep_for(200ms);
    lock.readLock();  // who reads already is not held up
    lock.readUnlock();
    step = 1;
    lock.readUnlock();
    writer.join();
    reader.join();
}

TEST(ReaderWriterLock, WriterKeepsItsReadHolds) {
    ReaderWriterLock lock;
    lock.readLock();
    lock.readLock();
    lock.writeLock();
    lock.writeLock();
    lock.writeUnlock();
    lock.writeUnlock();
    std::atomic<bool> wrote{false};
    std::thread writer([&] {
        lock.writeLock();
        wrote = true;
        lock.writeUnlock();
    });
    lock.readUnlock();
    std::this_thread::sleep_for(10ms);
    EXPECT_FALSE(wrote) << "one read hold is left";
    lock.readUnlock();
    writer.join();
}

// Readers turn writers all at once; each increment is lost unless the upgrade excludes the others.
TEST(ReaderWriterLock, ConcurrentUpgradesExcludeEachOther) {
    constexpr int THREADS = 8;
    constexpr int ROUNDS = 500;
    ReaderWriterLock lock;
    long value = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < THREADS; ++i)
        threads.emplace_back([&, i] {
            for (int round = 0; round < ROUNDS; ++round) {
                ReaderLock read(lock);
                if (i % 2) {
                    const ReaderLock nested(lock);
                    read.upgrade();
                    ++value;
                } else {
                    lock.writeLock();
                    ++value;
                    lock.writeUnlock();
                }
            }
        });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(value, THREADS * ROUNDS);
}
