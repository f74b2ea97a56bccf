// A lock for many readers or one writer. It is recursive: a thread may take a hold that it has
// already, read while it writes, and upgrade a read hold to the write hold. Waiting writers have
// priority over new readers.
#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

class ReaderWriterLock final {
public:
    void readLock();
    void readUnlock();
    // Takes the write hold. A thread that has read holds keeps them.
    void writeLock();
    void writeUnlock();
    // Turns one read hold of the calling thread into a write hold. Another writer may get in first,
    // so check again what you have read.
    void upgradeLock();

private:
    using Guard = std::unique_lock<std::mutex>;

    bool writes(std::thread::id thread) const { return m_writeDepth > 0 && m_writer == thread; }
    void releaseRead(std::thread::id reader);
    void upgrade(Guard& held);

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::map<std::thread::id, int> m_readers;
    std::thread::id m_writer;
    int m_writeDepth = 0;
    int m_waitingWriters = 0;
    int m_waitingUpgraders = 0;
};

// Holds a read lock until the end of the scope. `upgrade` turns it into the write lock.
class ReaderLock final {
public:
    explicit ReaderLock(ReaderWriterLock& lock) : m_lock(lock) { m_lock.readLock(); }
    ~ReaderLock() { m_writes ? m_lock.writeUnlock() : m_lock.readUnlock(); }
    ReaderLock(const ReaderLock&) = delete;
    ReaderLock& operator=(const ReaderLock&) = delete;

    void upgrade() {
        m_lock.upgradeLock();
        m_writes = true;
    }

private:
    ReaderWriterLock& m_lock;
    bool m_writes = false;
};
