// A thread with the stack size and the priority that the configuration asks for.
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
    // Stops the thread first when it was neither joined nor detached. A detached one must have
    // ended.
    ~Thread();
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    // Once per object. Throws SystemException when the system has no room for a thread.
    void start(std::string name, std::function<void()> function);
    void join();
    void detach();

    // Asks the thread to end: `isCancelled` turns true there and `sleep` returns. What else it
    // waits for must be woken by the caller.
    void cancel();
    bool isCancelled() const;
    void stop();

    const std::string& name() const { return m_name; }

    // The object of the calling thread; null on threads that were started otherwise.
    static Thread* current();
    // False when the thread was cancelled before the time was over.
    static bool sleep(std::chrono::nanoseconds length);
    // Changes the calling thread's real-time priority, when the configuration gives it one.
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

// Binds the calling thread, and those it starts later, to the first processor, or releases it.
void SetMonoProcessor(bool mono);
// How many processors that left to use.
int processorsInUse();
