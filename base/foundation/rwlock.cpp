#include "base/foundation/rwlock.h"

void ReaderWriterLock::readLock() {
    const auto self = std::this_thread::get_id();
    Guard held(m_mutex);
    if (!writes(self) && !m_readers.contains(self))
        m_changed.wait(held, [this] {
            return m_writeDepth == 0 && m_waitingWriters == 0 && m_waitingUpgraders == 0;
        });
    ++m_readers[self];
}

void ReaderWriterLock::readUnlock() {
    const Guard held(m_mutex);
    releaseRead(std::this_thread::get_id());
    m_changed.notify_all();
}

void ReaderWriterLock::writeLock() {
    const auto self = std::this_thread::get_id();
    Guard held(m_mutex);
    if (writes(self)) {
        ++m_writeDepth;
    } else if (m_readers.contains(self)) {
        upgrade(held);
        ++m_readers[self];
    } else {
        ++m_waitingWriters;
        m_changed.wait(held, [this] {
            return m_writeDepth == 0 && m_readers.empty() && m_waitingUpgraders == 0;
        });
        --m_waitingWriters;
        m_writer = self;
        m_writeDepth = 1;
    }
}

void ReaderWriterLock::writeUnlock() {
    const Guard held(m_mutex);
    if (--m_writeDepth == 0) m_changed.notify_all();
}

void ReaderWriterLock::upgradeLock() {
    Guard held(m_mutex);
    upgrade(held);
}

void ReaderWriterLock::releaseRead(std::thread::id reader) {
    const auto found = m_readers.find(reader);
    if (found != m_readers.end() && --found->second == 0) m_readers.erase(found);
}

void ReaderWriterLock::upgrade(Guard& held) {
    const auto self = std::this_thread::get_id();
    releaseRead(self);
    if (writes(self)) {
        ++m_writeDepth;
        return;
    }
    // Two threads that upgrade at once would wait for each other's read holds, so each gives up
    // its own for the time of the wait.
    auto kept = m_readers.extract(self);
    ++m_waitingUpgraders;
    m_changed.wait(held, [this] { return m_writeDepth == 0 && m_readers.empty(); });
    --m_waitingUpgraders;
    m_writer = self;
    m_writeDepth = 1;
    m_readers.insert(std::move(kept));
}
