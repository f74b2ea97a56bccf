// A thread whose stack size and priority come from `quorad.clients.threads.stacksize` and
// `quorad.clients.threads.priority`.
#pragma once

#include <pthread.h>

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>

class Thread final {
public:
    Thread();
    // Calls `stop` unless the thread was joined or detached. A detached thread must have ended
    // before its object is destroyed.
    ~Thread();
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    // Runs `function` on a new thread. Call it only once per object. Throws SystemException when
    // the system can't create a thread.
    void start(std::string name, std::function<void()> function);
    void join();
    void detach();

    // Asks the thread to end: `isCancelled` becomes true, and a `sleep` of that thread returns. The
    // caller must wake the thread from any other wait.
    void cancel();
    bool isCancelled() const;
    // Cancels the thread and joins it.
    void stop();

    const std::string& name() const { return m_name; }

    // The Thread object of the calling thread; null when no Thread started it.
    static Thread* current();
    // Sleeps for `length`. Returns false when the calling thread was cancelled before the time was
    // over.
    static bool sleep(std::chrono::nanoseconds length);
    // Adds `delta` to the calling thread's real-time priority. Does nothing unless
    // `quorad.clients.threads.priority` is set.
    static void changePriority(int delta);
    // How many Thread objects exist.
    static int count();

private:
    static void* main(void* thread);

    std::string m_name;
    std::function<void()> m_function;
    pthread_t m_thread{};
    bool m_joinable = false;

    mutable std::mutex m_mutex;
    std::condition_variable m_wake;
    bool m_cancelled = false;
};

// With `mono`, binds the calling thread and the threads that it starts later to processor 0.
// Without, allows them all processors.
void SetMonoProcessor(bool mono);
// The number of processors that the last `SetMonoProcessor` allowed; 1 before its first call.
int processorsInUse();
