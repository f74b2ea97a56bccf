#include "base/foundation/thread.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/foundation/properties.h"

using namespace std::chrono_literals;
using zorv::Props;

TEST(Thread, SleepEndsWhenTheThreadIsStopped) {
    EXPECT_EQ(Thread::current(), nullptr);
    Thread thread;
    std::atomic<bool> wholeTime{true};
    thread.start("sleeper", [&] {
        EXPECT_EQ(Thread::current(), &thread);
        wholeTime = Thread::sleep(1h);
    });
    thread.stop();
    EXPECT_FALSE(wholeTime);
    thread.join();
}

TEST(Thread, TakesItsStackSizeFromTheConfiguration) {
    const struct {
        const char* value;
        bool applies;
    } cases[] = {{"1048576", true}, {"12", false}, {"-5", false}, {"abc", false}};
    for (const auto& c : cases) {
        Props().setProperty("quorad.clients.threads.stacksize", c.value);
        size_t size = 0;
        Thread thread;
        thread.start("sized", [&] {
            pthread_attr_t attributes;
            pthread_getattr_np(pthread_self(), &attributes);
            pthread_attr_getstacksize(&attributes, &size);
            pthread_attr_destroy(&attributes);
        });
        thread.join();
        EXPECT_EQ(size == 1048576, c.applies) << c.value << ": " << size;
    }
    Props().setProperty("quorad.clients.threads.stacksize", "");
}
